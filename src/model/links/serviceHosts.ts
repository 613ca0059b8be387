/**
 * The hosts of the outside services whose links the app understands. The `www.` and mobile forms of
 * a host are added where a service has them.
 */
export const serviceHosts = {
  youtube: "youtube.com",
  youtubeShort: "youtu.be",
  bilibili: "bilibili.com",
  bilibiliPlayer: "player.bilibili.com",
  vimeo: "vimeo.com",
  vimeoPlayer: "player.vimeo.com",
  x: "x.com",
  twitter: "twitter.com",
  xPublish: "publish.x.com",
  /** Draws posts for other pages to show in a frame. */
  xPosts: "platform.twitter.com",
  figma: "figma.com",
  googleDocs: "docs.google.com",
  excalidraw: "excalidraw.com",
  loom: "loom.com",
  google: "google.com",
  googleMaps: "maps.google.com",
  /** The service that publishes the curated articles; set it to the address it runs under. */
  articles: "zevrin.example",
} as const

export const postEmbedOrigin = `https://${serviceHosts.xPosts}`

/** Whether an address lies on a host, bare or behind one of the given prefixes. */
export const isOnHost = (url: URL, host: string, ...prefixes: string[]): boolean =>
  url.hostname === host || prefixes.some(prefix => url.hostname === `${prefix}.${host}`)
