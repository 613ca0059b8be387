/**
 * The content security policy of the page: which scripts run, and where pictures, frames and
 * connections may lead. It stands in the page, so it holds wherever the build is served from and
 * when the page comes from the cache; who may frame the page only the server's header can say.
 */
import { createHash } from "node:crypto"
import type { Plugin } from "vite"
import { serviceHosts } from "../src/model/links/serviceHosts.ts"

const hosts: readonly string[] = Object.values(serviceHosts)

/** The players, posts and pages in frames, and what they tell about a link. */
const services = hosts
  .filter(host => !hosts.some(other => host.endsWith(`.${other}`)))
  .flatMap(host => [`https://${host}`, `https://*.${host}`])

const originOf = (address: string | undefined): string[] =>
  address && URL.canParse(address) ? [new URL(address).origin] : []

const hashOf = (script: string): string =>
  `'sha256-${createHash("sha256").update(script).digest("base64")}'`

/** `scripts` are those that stand in the page itself. */
const contentPolicy = (scripts: readonly string[], reportingDsn?: string): string =>
  Object.entries({
    // Firefox fetches ahead only what the default allows.
    "default-src": ["'self'"],
    "object-src": ["'none'"],
    // The device database, drawings and formulas are WebAssembly.
    "script-src": ["'self'", "'wasm-unsafe-eval'", ...scripts.map(hashOf)],
    "worker-src": ["'self'"],
    "style-src": ["'self'", "'unsafe-inline'"],
    "font-src": ["'self'", "data:"],
    "img-src": ["'self'", "data:", "blob:", "https:", "http:"],
    "media-src": ["'self'", "blob:"],
    "connect-src": ["'self'", "data:", "blob:", ...services, ...originOf(reportingDsn)],
    "frame-src": ["blob:", ...services],
    "manifest-src": ["'self'"],
    "base-uri": ["'none'"],
    "form-action": ["'self'"],
  })
    .map(([directive, sources]) => [directive, ...sources].join(" "))
    .join("; ")

/** The development server has scripts of its own in the page and does without. */
export const pagePolicy = (): Plugin => {
  let reportingDsn: string | undefined
  return {
    name: "page-policy",
    apply: "build",
    configResolved: ({ env }) => {
      reportingDsn = env.VITE_REPORTING_DSN
    },
    transformIndexHtml: {
      order: "post",
      handler: html => {
        const scripts = [...html.matchAll(/<script>(.*?)<\/script>/gs)].map(([, text]) => text!)
        const policy = contentPolicy(scripts, reportingDsn)
        const meta = `<meta http-equiv="Content-Security-Policy" content="${policy}">`
        // Nothing before it is held to it, except that the charset has to come first.
        return html.replace(/<meta charset[^>]*>/, charset => `${charset}\n    ${meta}`)
      },
    },
  }
}
