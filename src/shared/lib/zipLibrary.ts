/** The library for zip files, which loads on first use. */
export const loadZip = async () => {
  const zip = await import("@zip.js/zip.js/lib/zip-core-custom.js")
  // The library makes its workers from text, which the page's content policy forbids.
  zip.configure({ useWebWorkers: false })
  return zip
}
