/** Replaces the browser's clipboard data in tests. */
export const fakeClipboard = (
  flavors: Readonly<Record<string, string>> = {},
  files: readonly File[] = [],
): DataTransfer => {
  const texts = new Map(Object.entries(flavors))
  return {
    files,
    // An absent type gives an empty string rather than undefined, as it does with the browser's
    // own clipboard data.
    getData: (type: string) => texts.get(type) ?? "",
    setData: (type: string, text: string) => void texts.set(type, text),
  } as unknown as DataTransfer
}
