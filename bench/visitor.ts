/** A browser of its own that visits the application and hears from the page when a note can be edited. */
import { spawn } from "node:child_process"
import { once } from "node:events"
import { cp, readFile, rm, writeFile } from "node:fs/promises"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { WebSocket } from "ws"
import { chromiumPath } from "../e2e/chromiumPath.ts"
import { pause } from "../src/shared/lib/pause.ts"

/** The page tells when its first note can be edited, and when it could start without a network. */
const watchScript = (listener: string) => `
const tell = (name, ms) => { new Image().src = "${listener}/" + name + "?" + ms }
const look = () => {
  const ms = performance.now()
  const note = document.querySelector('[data-pane="main"] [data-block-text]')
  if (!note || document.querySelector("[data-first-sync]")) return requestAnimationFrame(look)
  setTimeout(tell, 200, "editable", ms)
  navigator.serviceWorker.ready.then(() => tell("offline", 0))
}
look()`

interface WatchedBuilds {
  /** Makes a copy of the build whose pages tell about themselves. */
  copyOf(appDir: string, copy: string): Promise<void>
  /** Resolves with what the next page tells under this name. */
  next(name: "editable" | "offline"): Promise<number>
  close(): void
}

export const watchBuilds = async (): Promise<WatchedBuilds> => {
  const waiting = new Map<string, (ms: number) => void>()
  const listener = createServer(({ url = "" }, answer) => {
    answer.end()
    const [name = "", ms] = url.slice(1).split("?")
    waiting.get(name)?.(Number(ms))
  })
  listener.listen(0, "127.0.0.1")
  await once(listener, "listening")
  const script = watchScript(`http://127.0.0.1:${(listener.address() as AddressInfo).port}`)
  return {
    copyOf: async (appDir, copy) => {
      // The server would rather send the compressed page.
      const filter = (path: string) => !/index\.html\.\w+$/.test(path)
      await cp(appDir, copy, { recursive: true, filter })
      await writeFile(join(copy, "watch.js"), script)
      const page = join(copy, "index.html")
      const tag = '<head><script async src="/app/watch.js"></script>'
      await writeFile(page, (await readFile(page, "utf8")).replace("<head>", tag))
    },
    next: name => new Promise(resolve => waiting.set(name, resolve)),
    close: () => listener.close(),
  }
}

/** Playwright would attach more tools to each tab than a user's browser has, and slow it down. */
const openTools = async (address: string) => {
  const socket = new WebSocket(address)
  await once(socket, "open")
  return {
    send: async (method: string, params: object) => {
      socket.send(JSON.stringify({ id: 1, method, params }))
      await once(socket, "message")
    },
    close: () => socket.close(),
  }
}

interface Visitor {
  /** Opens the address in a new tab, whose page has a processor so many times slower. */
  open(address: string, slowdown: number): Promise<{ close(): Promise<void> }>
  close(): Promise<void>
}

/** With an empty profile, signed in by the cookie. */
export const openVisitor = async (
  profile: string,
  url: string,
  cookie: string,
): Promise<Visitor> => {
  const flags = ["--headless=new", "--no-sandbox", "--no-first-run", "--remote-debugging-port=0"]
  const browser = spawn(chromiumPath(), [...flags, `--user-data-dir=${profile}`, "about:blank"], {
    stdio: ["ignore", "ignore", "pipe"],
  })
  let log = ""
  while (!log.includes("DevTools listening on ws://")) log += await once(browser.stderr, "data")
  const [, host] = /ws:\/\/([^/]+)/.exec(log)!
  const ask = async (path: string, method = "PUT") =>
    (await fetch(`http://${host}/json/${path}`, { method })).text()

  const tools = await openTools(JSON.parse(await ask("version", "GET")).webSocketDebuggerUrl)
  const [name, value] = cookie.split("=")
  await tools.send("Storage.setCookies", { cookies: [{ name, value, url }] })
  tools.close()
  await pause(500)

  return {
    open: async (address, slowdown) => {
      const { id, webSocketDebuggerUrl } = JSON.parse(await ask("new?about:blank"))
      // A tab in the background draws no frames.
      await ask(`activate/${id}`)
      const tab = await openTools(webSocketDebuggerUrl)
      await tab.send("Emulation.setCPUThrottlingRate", { rate: slowdown })
      void tab.send("Page.navigate", { url: address })
      return {
        close: async () => {
          tab.close()
          await ask(`close/${id}`)
        },
      }
    },
    close: async () => {
      browser.kill()
      await once(browser, "exit")
      await rm(profile, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
