/**
 * The content security policy of the page: which scripts may run, and where pictures, frames and
 * connections may lead. It stands in the page itself, so that it holds on every server and for pages
 * from the cache. Only a server's header can say who may frame the page.
 */
import { createHash } from "node:crypto"
import type { Plugin } from "vite"
import { serviceHosts } from "../src/model/links/serviceHosts.ts"

const hosts: readonly string[] = Object.values(serviceHosts)

/** The services whose players, posts and pages are shown in frames, and which describe links. */
const services = hosts
  .filter(host => !hosts.some(other => host.endsWith(`.${other}`)))
  .flatMap(host => [`https://${host}`, `https://*.${host}`])

const originOf = (address: string | undefined): string[] =>
  address && URL.canParse(address) ? [new URL(address).origin] : []

const hashOf = (script: string): string =>
  `'sha256-${createHash("sha256").update(script).digest("base64")}'`

/** `scripts` are the texts of the scripts inside the page. */
const contentPolicy = (scripts: readonly string[], reportingDsn?: string): string =>
  Object.entries({
    // Firefox preloads only files that the default allows.
    "default-src": ["'self'"],
    "object-src": ["'none'"],
    // The device's database, drawings and formulas use WebAssembly.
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

/** Only for builds. The development server puts scripts of its own into the page. */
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
        // The policy doesn't hold for anything that stands before it. Only the
        // charset has to come first.
        return html.replace(/<meta charset[^>]*>/, charset => `${charset}\n    ${meta}`)
      },
    },
  }
}
