const bundledEmojiFont = "Noto Color Emoji"

const removeEmojiFaces = (rules: CSSStyleSheet | CSSGroupingRule): void => {
  for (let index = rules.cssRules.length - 1; index >= 0; index--) {
    const rule = rules.cssRules[index]!
    if (rule instanceof CSSGroupingRule) removeEmojiFaces(rule)
    else if (
      rule instanceof CSSFontFaceRule &&
      rule.style.getPropertyValue("font-family").replace(/["']/g, "").trim() === bundledEmojiFont
    ) {
      rules.deleteRule(index)
    }
  }
}

/** Phones draw emoji of their own, which load faster and are what people know there. */
export const preferSystemEmoji = (): void => {
  for (const sheet of document.styleSheets) removeEmojiFaces(sheet)
}
