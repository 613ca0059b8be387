/**
 * Starts Firefox and WebKit, the engine of Safari. Both are controlled by WebDriver, which sends
 * many keys at once, since single keys take long on a busy machine.
 */
import { type ChildProcess, spawn } from "node:child_process"
import { once } from "node:events"
import { mkdtemp, rm, writeFile } from "node:fs/promises"
import { createServer } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { createInterface } from "node:readline"
import type { Readable } from "node:stream"
import { chromium, type Page } from "playwright-core"
import { WebSocket } from "ws"
import { pause } from "#shared/lib/pause.ts"
// @ts-expect-error: a plain script without types
import { findFirefox, findWebKit } from "../scripts/findBrowsers.mjs"
import { chromiumArgs, chromiumPath } from "./chromiumPath.ts"

/** Functions that all browsers have, with the names of Playwright. */
export interface AnyPage {
  goto(url: string): Promise<unknown>
  reload(): Promise<unknown>
  /** Runs the function in the page, without access to the variables around it. */
  evaluate<Result>(work: () => Result | Promise<Result>): Promise<Result>
  evaluate<Result, Value>(
    work: (value: Value) => Result | Promise<Result>,
    value: Value,
  ): Promise<Result>
  /** Waits for the element with this CSS selector, and clicks it. */
  click(selector: string): Promise<void>
  readonly keyboard: {
    /** A key such as "Control+z". */
    press(keys: string): Promise<void>
    type(text: string): Promise<void>
  }
  screenshot(options: { path: string }): Promise<unknown>
}

export interface AnyBrowser {
  /** A page of a new profile. */
  readonly page: AnyPage
  close(): Promise<void>
}

const viewport = { width: 1280, height: 900 }

/**
 * Long enough for a first visit, which takes three seconds, but may take a hundred on a busy
 * machine.
 */
export const patience = 150_000

const openChromium = async (): Promise<AnyBrowser> => {
  const browser = await chromium.launch({ executablePath: chromiumPath(), args: chromiumArgs })
  const page: Page = await browser.newPage({ viewport, locale: "en-US" })
  page.setDefaultTimeout(patience)
  return { page, close: () => browser.close() }
}

// Pages of Firefox and WebKit

/** What the protocols of both browsers can do. */
interface Driver {
  goto(url: string): Promise<unknown>
  reload(): Promise<unknown>
  /**
   * Calls the function, whose code is given as text, with a string. Returns the string that it
   * returns.
   */
  call(work: string, argument: string): Promise<string>
  act(sources: readonly object[]): Promise<unknown>
  /** A screenshot as Base64. */
  capture(): Promise<string>
}

/** Special keys by the characters that stand for them in the protocols. */
const keyCodes: Readonly<Record<string, string>> = {
  Backspace: "\ue003",
  Tab: "\ue004",
  Enter: "\ue007",
  Shift: "\ue008",
  Control: "\ue009",
  Alt: "\ue00a",
  Escape: "\ue00c",
  End: "\ue010",
  Home: "\ue011",
  ArrowLeft: "\ue012",
  ArrowUp: "\ue013",
  ArrowRight: "\ue014",
  ArrowDown: "\ue015",
  Delete: "\ue017",
}

const down = (value: string) => ({ type: "keyDown", value })
const up = (value: string) => ({ type: "keyUp", value })

interface Place {
  readonly x: number
  readonly y: number
}

const createPage = ({ goto, reload, call, act, capture }: Driver): AnyPage => {
  const evaluate = async (work: (value: never) => unknown, value?: unknown): Promise<never> => {
    const inPage = `async text => {
      try {
        return JSON.stringify({ result: await (${work})(JSON.parse(text)) })
      } catch (error) {
        return JSON.stringify({ fault: String(error) })
      }
    }`
    const answer = JSON.parse(await call(inPage, JSON.stringify(value ?? null)))
    if (answer.fault) throw new Error(answer.fault)
    return answer.result as never
  }
  const middleOf = async (selector: string): Promise<Place> => {
    const deadline = Date.now() + patience
    let before: Place | null = null
    while (Date.now() < deadline) {
      const middle = (await evaluate((css: string) => {
        const box = document.querySelector(css)?.getBoundingClientRect()
        if (!box?.width) return null
        return { x: Math.round(box.x + box.width / 2), y: Math.round(box.y + box.height / 2) }
      }, selector)) as Place | null
      // What still slides in would be missed.
      if (middle && middle.x === before?.x && middle.y === before.y) return middle
      before = middle
      await pause(50)
    }
    throw new Error(`nothing to press: ${selector}`)
  }
  const press = (actions: readonly object[]) => act([{ type: "key", id: "keyboard", actions }])
  return {
    goto,
    reload,
    evaluate,
    click: async selector => {
      const move = { type: "pointerMove", ...(await middleOf(selector)) }
      const clicks = [
        { type: "pointerDown", button: 0 },
        { type: "pointerUp", button: 0 },
      ]
      await act([{ type: "pointer", id: "mouse", actions: [move, ...clicks] }])
    },
    keyboard: {
      press: async keys => {
        const codes = keys.split("+").map(key => keyCodes[key] ?? key)
        await press([...codes.map(down), ...codes.toReversed().map(up)])
      },
      type: async text => {
        await press([...text].flatMap(letter => [down(letter), up(letter)]))
      },
    },
    screenshot: async ({ path }) => writeFile(path, Buffer.from(await capture(), "base64")),
  }
}

// Processes of Firefox and WebKit

interface Processes {
  /** A temporary folder, deleted at the end. */
  readonly home: string
  /** Starts a virtual screen, and returns its name. */
  openScreen(): Promise<string>
  start(command: readonly string[], env?: Readonly<Record<string, string>>): ChildProcess
  end(): Promise<void>
}

const openProcesses = async (): Promise<Processes> => {
  const home = await mkdtemp(join(tmpdir(), "morvi-browser-"))
  const places = { HOME: home, XDG_DATA_HOME: home, XDG_CACHE_HOME: home, XDG_CONFIG_HOME: home }
  const children: ChildProcess[] = []
  const start: Processes["start"] = (command, env) => {
    // The shell ends all its processes as soon as its input is closed, which also happens if the
    // test crashes.
    const child = spawn("sh", ["-c", '"$@" & cat; kill -KILL 0', "sh", ...command], {
      detached: true,
      stdio: ["pipe", "ignore", "pipe", "pipe"],
      env: { ...process.env, ...places, LANGUAGE: "en_US", ...env },
    })
    child.stderr!.resume()
    children.push(child)
    return child
  }
  return {
    home,
    start,
    openScreen: async () => {
      const { stdio } = start(["Xvfb", "-displayfd", "3", "-screen", "0", "1400x1000x24"])
      const [display] = await once(stdio[3] as Readable, "data")
      return `:${String(display).trim()}`
    },
    end: async () => {
      const ended = children.map(child => once(child, "exit"))
      for (const child of children) child.stdin!.end()
      await Promise.all(ended)
      await rm(home, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

// Firefox

const firefoxPrefs = {
  "browser.aboutwelcome.enabled": false,
  "browser.shell.checkDefaultBrowser": false,
  "datareporting.policy.dataSubmissionEnabled": false,
  "intl.accept_languages": "en-US",
}

const openFirefox = async (prefs: Readonly<Record<string, unknown>> = {}): Promise<AnyBrowser> => {
  const processes = await openProcesses()
  const lines = Object.entries({ ...firefoxPrefs, ...prefs }).map(
    pref => `user_pref(${pref.map(part => JSON.stringify(part)).join()});`,
  )
  await writeFile(join(processes.home, "user.js"), lines.join("\n"))
  const size = [`--width=${viewport.width}`, `--height=${viewport.height}`]
  // Without a screen Firefox's clipboard only supports text.
  const DISPLAY = await processes.openScreen()
  const place = ["--no-remote", "--profile", processes.home, "--remote-debugging-port=0"]
  const { stderr } = processes.start([findFirefox(), ...size, ...place], { DISPLAY })
  let url = ""
  for await (const line of createInterface(stderr!)) {
    url = /WebDriver BiDi listening on (\S+)/.exec(line)?.[1] ?? ""
    if (url) break
  }
  stderr!.resume()
  const socket = new WebSocket(`${url}/session`, { maxPayload: 0 })
  await once(socket, "open")

  const answers = new Map<number, (answer: { result: never; message?: string }) => void>()
  socket.on("message", data => {
    const answer = JSON.parse(String(data))
    answers.get(answer.id)?.(answer)
    answers.delete(answer.id)
  })
  let commands = 0
  const send = async <Result>(method: string, params: object): Promise<Result> => {
    const id = ++commands
    socket.send(JSON.stringify({ id, method, params }))
    const answer = await new Promise<{ result: Result; message?: string }>(resolve =>
      answers.set(id, resolve),
    )
    if (!answer.result) throw new Error(`Firefox: ${answer.message}`)
    return answer.result
  }
  await send("session.new", { capabilities: {} })
  const { contexts } = await send<{ contexts: { context: string }[] }>(
    "browsingContext.getTree",
    {},
  )
  const { context } = contexts[0]!
  const page = createPage({
    goto: address => send("browsingContext.navigate", { context, url: address, wait: "complete" }),
    reload: () => send("browsingContext.reload", { context, wait: "complete" }),
    call: async (functionDeclaration, value) => {
      const { result, exceptionDetails } = await send<{
        result: { value: string }
        exceptionDetails?: { text: string }
      }>("script.callFunction", {
        functionDeclaration,
        arguments: [{ type: "string", value }],
        target: { context },
        awaitPromise: true,
      })
      if (exceptionDetails) throw new Error(exceptionDetails.text)
      return result.value
    },
    act: actions => send("input.performActions", { context, actions }),
    capture: async () =>
      (await send<{ data: string }>("browsingContext.captureScreenshot", { context })).data,
  })
  return {
    page,
    close: async () => {
      socket.close()
      await processes.end()
    },
  }
}

// WebKit

const freePort = async (): Promise<number> => {
  const server = createServer().listen(0, "127.0.0.1")
  await once(server, "listening")
  const { port } = server.address() as { port: number }
  server.close()
  return port
}

const sendTo =
  (url: string) =>
  async <Result>(method: string, path: string, body?: object): Promise<Result> => {
    const answer = await fetch(url + path, { method, body: body ? JSON.stringify(body) : null })
    const { value } = (await answer.json()) as { value: { message?: string } }
    if (!answer.ok) throw new Error(`WebKit: ${value.message}`)
    return value as Result
  }

/** Features of Safari that the Linux port of WebKit only has when it is told so. */
const safariFeatures = "--features=+StorageAPI,+FileSystem,+AccessHandle"

/** Controlled in this way, WebKit stores nothing, like a private window. */
const openWebKit = async (): Promise<AnyBrowser> => {
  const processes = await openProcesses()
  const DISPLAY = await processes.openScreen()
  const port = await freePort()
  processes.start([findWebKit(), `--port=${port}`], { DISPLAY })
  const url = `http://127.0.0.1:${port}`
  while (!(await fetch(`${url}/status`).catch(() => null))) await pause(50)

  const options = { args: ["--automation", safariFeatures] }
  const capabilities = { alwaysMatch: { "webkitgtk:browserOptions": options } }
  const session = await sendTo(url)<{ sessionId: string }>("POST", "/session", { capabilities })
  const send = sendTo(`${url}/session/${session.sessionId}`)
  await send("POST", "/window/rect", viewport)
  const page = createPage({
    goto: address => send("POST", "/url", { url: address }),
    reload: () => send("POST", "/refresh", {}),
    call: (work, argument) => {
      const script = `(${work})(arguments[0]).then(arguments[1])`
      return send("POST", "/execute/async", { script, args: [argument] })
    },
    act: actions => send("POST", "/actions", { actions }),
    capture: () => send("GET", "/screenshot"),
  })
  return { page, close: processes.end }
}

// All browsers

const always = () => true

const browsers = {
  Chromium: { find: always, open: openChromium },
  Firefox: { find: findFirefox, open: () => openFirefox() },
  "Firefox, private": {
    find: findFirefox,
    open: () => openFirefox({ "browser.privatebrowsing.autostart": true }),
  },
  "WebKit, private": { find: findWebKit, open: openWebKit },
}

export type BrowserName = keyof typeof browsers

/** Installs the browser if that is allowed. */
export const isInstalled = (name: BrowserName): boolean => Boolean(browsers[name].find())

export const openBrowser = (name: BrowserName): Promise<AnyBrowser> => browsers[name].open()
