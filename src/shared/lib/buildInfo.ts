/** Values set when the page is built; a plain Node process has none of them. */
const built: Readonly<Record<string, unknown>> = import.meta.env ?? {}

const setting = (name: string): string => {
  const value = built[name]
  return typeof value === "string" ? value.trim() : ""
}

export const buildInfo = {
  version: "1.7.0",
  /**
   * Sent with every request; the server refuses builds that it no longer understands. Open pages offer
   * to load a build with a higher number. Pages that were never built have the number of the last
   * release that was numbered by hand.
   */
  build: Number(setting("VITE_BUILD")) || 812,
  commit: setting("VITE_COMMIT") || "unknown",
  production: built.PROD === true,
}

export const releaseName = `morvi-os-fe@${buildInfo.version}+${buildInfo.build}`

/** Settings that differ between deployments. An empty text switches the feature off. */
export const deployment = {
  /** Where shared links point when the page itself was not loaded from a web server. */
  webOrigin: setting("VITE_WEB_ORIGIN") || "http://127.0.0.1:4310",
  desktopDownload: setting("VITE_DESKTOP_DOWNLOAD"),
  reportingDsn: setting("VITE_REPORTING_DSN"),
  reportingEnvironment: setting("VITE_REPORTING_ENVIRONMENT"),
}
