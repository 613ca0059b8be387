/** The zip reader and writer, which load when somebody needs them. */
export const loadZip = async () => {
  const zip = await import("@zip.js/zip.js/lib/zip-core-custom.js")
  // Its workers are made of text, which the page's policy refuses.
  zip.configure({ useWebWorkers: false })
  return zip
}
