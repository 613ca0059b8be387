/** Lists of names have the order of Chinese dictionaries, whatever the language of the application. */
export const { compare: compareNamesZh } = new Intl.Collator("zh")

interface Titled {
  readonly title: string
}

export const compareTitlesZh = (a: Titled, b: Titled): number => compareNamesZh(a.title, b.title)
