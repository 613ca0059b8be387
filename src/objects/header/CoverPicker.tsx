/*
 * Offers a cover in three ways, as a preset, an uploaded image or the address of one, and a button
 * that removes it. Each tab builds a cover value and hands it to the same callback; the button
 * hands over null. Nothing is written to an object here: the caller does that and decides whether
 * the picker closes, so a tab has to remain usable after its choice. Uploading takes time, so that
 * tab alone tracks progress and failure.
 */
import { type ChangeEvent, type FormEvent, useEffect, useRef, useState } from "react"
import { imageAccept, imageAssetProps } from "#data/assets/importFiles.ts"
import { toIssue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { type CoverValue, coverPresets, readCover } from "#model/links/iconsAndCovers.ts"
import { Button } from "#shared/controls/Button.tsx"
import { TextField } from "#shared/controls/Field.tsx"
import { Tab, TabList, TabPanel, Tabs } from "#shared/controls/Tabs.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { schemeBackground, schemeBackgroundClass } from "#shared/objectDisplay/GalleryCover.tsx"

interface CoverPickerProps {
  /** Null removes the cover. */
  readonly onSelect: (cover: CoverValue | null) => void
}

/**
 * A choice is stored by the preset's name and not by its colours. All covers carry a vertical
 * place in percent, and 50 is the middle; a preset has no part to choose, but gets the same value.
 */
const PresetCovers = ({ onSelect }: CoverPickerProps) => (
  <div className="grid grid-cols-4 gap-2">
    {coverPresets.map(({ name, light, dark }) => (
      <button
        key={name}
        type="button"
        aria-label={translate(`iconCover.preset.${name}`)}
        className={classNames(
          "h-11 rounded-md shadow-surface transition-transform hover:scale-103 active:scale-98",
          schemeBackgroundClass,
        )}
        style={schemeBackground(light, dark)}
        onClick={() => onSelect({ preset: name, y: 50 })}
      />
    ))}
  </div>
)

const UploadedCover = ({ onSelect }: CoverPickerProps) => {
  const [state, setState] = useState<{ busy: boolean; error: unknown }>({
    busy: false,
    error: null,
  })
  // False once this component is unmounted. The effect sets it to true again because React's
  // strict mode runs the cleanup and then the effect once more on the same ref.
  const isOpen = useRef(true)
  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])

  const store = async ({ target }: ChangeEvent<HTMLInputElement>) => {
    // Has to be read before the reset, which also empties the input's list of files.
    const file = target.files?.[0]
    // Reset, so that the same file can be chosen again.
    target.value = ""
    // Without a chosen file nothing changes, so an earlier error stays on screen.
    if (!file || state.busy) return
    setState({ busy: true, error: null })
    try {
      const { assetId } = await imageAssetProps(file)
      // If the picker was closed during the import, the finished image is not applied, so a cover
      // doesn't change after the user has turned away.
      if (isOpen.current) onSelect({ assetId, y: 50 })
      setState({ busy: false, error: null })
    } catch (error) {
      // Ends the busy state too, so that the input can be used for another try.
      setState({ busy: false, error })
    }
  }

  return (
    <div className="grid gap-2">
      <input
        type="file"
        accept={imageAccept}
        aria-label={translate("iconCover.upload")}
        disabled={state.busy}
        onChange={event => void store(event)}
        className="w-full text-compact text-muted-foreground file:me-3 file:h-8 file:rounded-md file:bg-secondary file:px-3 file:font-medium file:text-foreground touch:file:h-11"
      />
      {state.busy && (
        <p role="status" className="text-xs text-muted-foreground">
          {translate("mediaBlock.loadingImage")}
        </p>
      )}
      {state.error !== null && (
        <p role="alert" className="text-xs text-destructive">
          {issueText(toIssue(state.error))}
        </p>
      )}
    </div>
  )
}

const LinkedCover = ({ onSelect }: CoverPickerProps) => {
  const [src, setSrc] = useState("")
  // The typed address goes through the same reader as a stored cover, wrapped in the shape of an
  // object. What that reader refuses can't be submitted.
  const cover = readCover({ properties: { cover: { src } } })
  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (cover) onSelect(cover)
  }
  return (
    <form className="grid gap-2.5" onSubmit={submit}>
      <TextField
        type="url"
        label={translate("iconCover.imageUrl")}
        placeholder={translate("iconCover.imageUrl")}
        value={src}
        onChange={({ target }) => setSrc(target.value)}
      />
      <Button type="submit" look="primary" disabled={!cover}>
        {translate("iconCover.changeCover")}
      </Button>
    </form>
  )
}

/**
 * Each key serves as the value of its tab and panel and as the end of a translation key, so a new
 * source needs a text under that name.
 */
const sources = [
  { key: "presets", Source: PresetCovers },
  { key: "upload", Source: UploadedCover },
  { key: "url", Source: LinkedCover },
] as const

const CoverPicker = ({ onSelect }: CoverPickerProps) => (
  <Tabs defaultValue="presets">
    <TabList label={translate("iconCover.changeCover")} className="-mx-1 mb-3">
      {sources.map(({ key }) => (
        <Tab key={key} value={key}>
          {translate(`iconCover.${key}`)}
        </Tab>
      ))}
    </TabList>
    {sources.map(({ key, Source }) => (
      <TabPanel key={key} value={key}>
        <Source onSelect={onSelect} />
      </TabPanel>
    ))}
    <Button
      look="quiet"
      size="sm"
      className="mt-2.5 w-full text-muted-foreground"
      onClick={() => onSelect(null)}
    >
      {translate("iconCover.removeCover")}
    </Button>
  </Tabs>
)

/**
 * The default export is what the lazy import in the cover's menu picks out.
 */
export default CoverPicker
