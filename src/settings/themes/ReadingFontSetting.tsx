/*
 * Offers the reading fonts for Chinese and for Latin text as two sets of radio buttons, with a
 * preview below. The choice lives in the `readingFont` store: the component reads both halves from
 * it, and each set hands only its own half to `setReadingFont`. The options are built on each
 * render, because the name of the automatic Latin option contains the font that goes with the
 * chosen Chinese one. If the current theme has fonts of its own, a notice stands above the
 * choices.
 */
import * as RadioGroup from "radix-ui/radio-group"
import { allThemes, themeStore } from "#core/navigation/theme/themeStore.ts"
import { translate } from "#model/i18n/translate.ts"
import { formatBytes } from "#model/links/mediaFiles.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { themeById } from "#shared/lib/theme/themes.ts"
import {
  autoLatinFont,
  type ChineseFont,
  latinChoices,
  type ReadingFontChoice,
  readingFont,
  readingFontsLatin,
  readingFontsZh,
  setReadingFont,
} from "./readingFonts.ts"
import { themeLabel } from "./userThemes.ts"

/**
 * `font` is the family in which the name is drawn; without it the name has the font of its
 * surroundings. `lang` matters for Chinese names, since browsers may choose glyphs by language.
 */
interface FontOption<Value extends string> {
  readonly value: Value
  readonly name: string
  readonly font?: string | undefined
  readonly hint?: string
  readonly lang?: string
}

/**
 * `Value` ties the options, the current value and the callback to the same ids, so that a Latin id
 * can't end up in the Chinese half.
 */
interface FontChoicesProps<Value extends string> {
  readonly label: string
  readonly value: Value
  readonly options: readonly FontOption<Value>[]
  readonly onChange: (value: Value) => void
}

/** Each font is offered by its name in that font. */
const FontChoices = <Value extends string>({
  label,
  value,
  options,
  onChange,
}: FontChoicesProps<Value>) => (
  <>
    <h4 className="mt-3 mb-1.5 text-compact text-muted-foreground">{label}</h4>
    <RadioGroup.Root
      aria-label={label}
      value={value}
      onValueChange={next => onChange(next as Value)}
      className="grid max-w-140 grid-cols-[repeat(auto-fill,minmax(9rem,1fr))] gap-1.5"
    >
      {options.map(option => (
        <RadioGroup.Item
          key={option.value}
          value={option.value}
          className="grid min-h-11 content-center rounded-md px-3 py-1.5 text-start shadow-[inset_0_0_0_1px_var(--border)] transition-colors hover:bg-accent aria-checked:bg-accent aria-checked:[--muted-foreground:var(--muted-on-tone)] aria-checked:shadow-[inset_0_0_0_1.5px_var(--color-control)]"
        >
          <span
            lang={option.lang}
            className="text-base/6"
            style={
              option.font ? { fontFamily: `"${option.font}", var(--app-font-sans)` } : undefined
            }
          >
            {option.name}
          </span>
          {option.hint && (
            <span className="truncate text-xs text-muted-foreground">{option.hint}</span>
          )}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  </>
)

/**
 * There are three cases. Without `nameFont` only the kind is named. With it, a font with a size
 * shows how much is downloaded, and one without a size has to be installed. The size is handed
 * over in bytes: 2048 kilobytes become 2097152.
 */
const hintOf = ({ kind, kilobytes, nameFont }: ChineseFont): string => {
  const name = translate(kind)
  if (!nameFont) return name
  const source = kilobytes
    ? translate("readingFont.download", { size: formatBytes(kilobytes * 1024) })
    : translate("readingFont.mustBeInstalled")
  return `${name} · ${source}`
}

const latinOption = (
  value: ReadingFontChoice["latin"],
  zh: ReadingFontChoice["zh"],
): FontOption<ReadingFontChoice["latin"]> => {
  // `auto` and `follow` are no fonts, so they have to be dealt with before the look-up below. They
  // get no `font` either, and their names are drawn in the usual one.
  if (value === "auto") {
    return { value, name: translate("readingFont.autoWith", { font: autoLatinFont(zh) }) }
  }
  if (value === "follow") return { value, name: translate("readingFont.follow") }
  const name = readingFontsLatin[value]
  // The family is the shown name with ` Reading` after it. If there is no family of that name, the
  // text falls back to the application's font.
  return { value, name, font: `${name} Reading` }
}

export const ReadingFontSetting = () => {
  const { zh, latin } = useStateStore(readingFont.store, ({ value }) => value)
  // Only needed for the notice; the choices stay usable when the theme brings its own fonts.
  const theme = themeById(
    useStateStore(themeStore, state => state.theme),
    allThemes(),
  )
  return (
    <>
      {theme.fonts && (
        <p data-reading-font-overridden="" className="max-w-140 text-compact text-warning">
          {translate("readingFont.themeHasFonts", { theme: themeLabel(theme) })}
        </p>
      )}
      <FontChoices
        label={translate("readingFont.chinese")}
        value={zh}
        onChange={id => setReadingFont({ zh: id })}
        options={readingFontsZh.map((font: ChineseFont & { id: ReadingFontChoice["zh"] }) => ({
          value: font.id,
          name: font.name,
          font: font.nameFont,
          hint: hintOf(font),
          lang: "zh-CN",
        }))}
      />
      <FontChoices
        label={translate("readingFont.english")}
        value={latin}
        onChange={id => setReadingFont({ latin: id })}
        options={latinChoices.map(id => latinOption(id, zh))}
      />
      <div
        data-reading-preview=""
        className="mt-3 grid max-w-140 gap-1 rounded-lg bg-muted px-4 py-3 font-text text-outline"
      >
        <p lang="zh">{translate("readingFont.previewZh")}</p>
        <p lang="en">{translate("readingFont.previewEn")}</p>
      </div>
    </>
  )
}
