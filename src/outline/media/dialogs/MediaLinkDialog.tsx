/*
 * Asks for an address and turns it into a block, with the kind of the target choosing the title,
 * the check and the refusal text. On submit the trimmed text goes through `linkedBlock`; null
 * keeps the dialog open with a message. Otherwise `insertFromDialog` closes the dialog and inserts
 * the block, and `describeLinkBlock` is then called with the new id. A video can also come from a
 * file, which bypasses the form and goes straight to `pickFiles`.
 */
import { type FormEvent, useState } from "react"
import { type MediaInsertState, mediaInsertStore, pickFiles } from "#data/assets/importFiles.ts"
import { describeLinkBlock } from "#data/assets/linkServices.ts"
import { fileSizeLimit } from "#exchange/serverTerms.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { isHttpUrl } from "#model/links/httpUrl.ts"
import { formatMegabytes } from "#model/links/mediaFiles.ts"
import { parseVideoUrl } from "#model/links/videoLinks.ts"
import { parseWebEmbed } from "#model/links/webEmbeds.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { TextInput } from "#shared/controls/Field.tsx"
import { Tab, TabList, TabPanel, Tabs } from "#shared/controls/Tabs.tsx"
import { insertFromDialog } from "./insertFromDialog.ts"

/**
 * The state's target without null. It holds the kind of link and, in its own `target` field, the
 * place where the block goes.
 */
type LinkTarget = NonNullable<MediaInsertState["linkTarget"]>

/**
 * The record must name each kind, so a new one does not compile until it has a title. The values
 * are message keys, translated on rendering, so that this table is not tied to the language at
 * load time.
 */
const titles: Readonly<Record<LinkedKind, MessageKey>> = {
  bookmark: "mediaDialogs.enterWebUrl",
  webembed: "mediaDialogs.embedWebpage",
  video: "mediaDialogs.insertVideo",
}

/**
 * Shown under the field when `linkedBlock` gives null for that kind.
 */
const refusals: Readonly<Record<LinkedKind, MessageKey>> = {
  bookmark: "mediaDialogs.enterHttpUrl",
  webembed: "mediaDialogs.supportedWebEmbeds",
  video: "mediaDialogs.supportedVideoUrls",
}

const close = () => mediaInsertStore.setState({ linkTarget: null })

/**
 * Asks for the address of a bookmark, web page or video. For a video the user may also choose a
 * file.
 */
export const MediaLinkDialog = () => {
  const target = useStateStore(mediaInsertStore, ({ linkTarget }) => linkTarget)
  // The last target, still shown while the dialog fades out.
  const [shown, setShown] = useState(target)
  // Setting state while rendering makes React render again at once, before the children. A null
  // target is skipped, which is what keeps the last one, and the comparison ends the repetition.
  if (target && target !== shown) setShown(target)
  // Nothing has been opened yet, so there is no kind to choose a title by.
  if (!shown) return null
  const title = translate(titles[shown.kind])
  return (
    <Dialog open={target !== null} onOpenChange={open => !open && close()}>
      <DialogContent
        title={title}
        width="sm"
        onOpenAutoFocus={event => {
          // A form with just an address keeps the dialog's usual focus. For a video that is
          // cancelled and the dialog box itself takes the focus, so neither a tab nor a button
          // starts out focused.
          if (shown.kind !== "video") return
          event.preventDefault()
          ;(event.currentTarget as HTMLElement).focus()
        }}
      >
        {shown.kind === "video" ? (
          <VideoTabs target={shown} />
        ) : (
          <LinkForm target={shown} label={title} />
        )}
      </DialogContent>
    </Dialog>
  )
}

/**
 * Both tabs lead to the same place in the text: the upload passes `target.target` to `pickFiles`,
 * the form passes it to `insertFromDialog`.
 */
const VideoTabs = ({ target }: { readonly target: LinkTarget }) => (
  <Tabs defaultValue="upload" className="grid gap-4">
    <TabList label={translate("mediaDialogs.insertVideo")}>
      <Tab value="upload">{translate("mediaDialogs.upload")}</Tab>
      <Tab value="url">{translate("mediaDialogs.url")}</Tab>
    </TabList>
    <TabPanel value="upload" className="grid justify-items-start gap-2">
      <Button
        look="primary"
        onClick={() => {
          // Closing clears the target in the store, but the place is not lost, since `target` is a
          // prop of this render.
          close()
          pickFiles(target.target, "video/*")
        }}
      >
        {translate("mediaDialogs.chooseVideo")}
      </Button>
      <p className="text-xs text-muted-foreground">
        {translate("mediaDialogs.videoUploadHint", { size: formatMegabytes(fileSizeLimit) })}
      </p>
    </TabPanel>
    <TabPanel value="url">
      <LinkForm target={target} label={translate("mediaDialogs.enterVideoUrl")} />
    </TabPanel>
  </Tabs>
)

/**
 * Ties the field to its message through `aria-describedby`. The id is fixed, so only one of these
 * forms may be on the page at a time.
 */
const errorId = "media-link-error"

interface LinkFormProps {
  readonly target: LinkTarget
  /**
   * Becomes the `aria-label` of the field, as the form draws no label of its own.
   */
  readonly label: string
}

const LinkForm = ({ target, label }: LinkFormProps) => {
  const { kind } = target
  const [text, setText] = useState("")
  const [isRefused, setRefused] = useState(false)

  const submit = (event: FormEvent) => {
    // Otherwise the browser would send the form itself and load a page.
    event.preventDefault()
    const link = text.trim()
    const block = linkedBlock(kind, link)
    // The dialog stays open and keeps the text, so the address can be corrected.
    if (!block) return setRefused(true)
    // The id is undefined when the insertion threw. The error has been reported by then, and there
    // is no block to describe.
    const id = insertFromDialog(target.target, block, close)
    if (id) void describeLinkBlock(id, link)
  }

  return (
    <form onSubmit={submit} className="grid gap-2">
      <div className="flex gap-2">
        <TextInput
          aria-label={label}
          aria-invalid={isRefused || undefined}
          aria-describedby={isRefused ? errorId : undefined}
          inputMode="url"
          autoComplete="off"
          placeholder="https://"
          value={text}
          onChange={event => {
            setText(event.target.value)
            // An edit takes the message away; the new text is not checked until the next submit.
            setRefused(false)
          }}
        />
        <Button type="submit" look="primary">
          {translate("mediaDialogs.insert")}
        </Button>
      </div>
      {isRefused && (
        <p id={errorId} role="alert" className="text-xs text-destructive">
          {translate(refusals[kind])}
        </p>
      )}
    </form>
  )
}

type LinkedKind = "bookmark" | "webembed" | "video"

/**
 * The block that shows the link in this way, without the title of the page; null when the address
 * doesn't fit.
 */
const linkedBlock = (kind: LinkedKind, src: string): BlockSpec | null => {
  // The only kind without a parser: the address has to pass `isHttpUrl` and is stored as it is.
  // The content stays empty because the title is not known here.
  if (kind === "bookmark") return isHttpUrl(src) ? { kind, props: { src }, content: [] } : null
  if (kind === "video") {
    const video = parseVideoUrl(src)
    return video && { kind, props: { src, ...video }, content: [] }
  }
  // Only a web embed gets here, since both other kinds have returned. Of the parsed page, just the
  // provider is kept, as `site`.
  const page = parseWebEmbed(src)
  return page && { kind, props: { src, site: page.provider }, content: [] }
}
