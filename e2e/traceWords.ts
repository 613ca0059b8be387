/** Tells where lost words are: on the pages, on the device or on the server. */
import { mkdtemp, rm, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import Database from "better-sqlite3"
import type { BrowserContext, Page } from "playwright-core"
import type { TestApp } from "./browser.ts"

/** Run in each page, since another element may be under the pointer by the time of the press. */
export const rememberPress = (): void => {
  // Listens in the capture phase, so it runs before the handlers of the pressed element, which
  // might stop the event or replace the element. Only the latest press is kept.
  addEventListener(
    "pointerdown",
    ({ target }) => {
      // A clone that isn't deep has the element's tag and attributes but no children, which keeps
      // the report short.
      const { outerHTML } = (target as Element).cloneNode() as Element
      Object.assign(globalThis, { pressedElement: outerHTML })
    },
    true,
  )
}

/** What the page shows and edits, and which unfinished writes and texts stand in local storage. */
const lookAtPage = (page: Page, words: string) =>
  page.evaluate(async searched => {
    type Trees = ReadonlyMap<string, { blocks: ReadonlyMap<string, { content: unknown }> }>
    interface State {
      trees: Trees
      saveState: string
      editing: unknown
      panes: ReadonlyMap<string, unknown>
    }
    const { __outline, pressedElement } = globalThis as {
      __outline?: { getState(): State }
      pressedElement?: string
    }
    // The page may not offer its state, so each value read from it may be missing. The rest of the
    // report is still made then.
    const state = __outline?.getState()
    const active = document.activeElement
    const { held = [] } = await navigator.locks.query()
    return {
      address: location.hash,
      pressedElement,
      saveState: state?.saveState,
      editing: state?.editing,
      panes: [...(state?.panes ?? [])],
      outlines: [...(state?.trees ?? [])].flatMap(([key, { blocks }]) =>
        [...blocks].flatMap(([id, { content }]) =>
          JSON.stringify(content).includes(searched) ? `${key} ${id}` : [],
        ),
      ),
      focus: `${active?.outerHTML.slice(0, 200)} "${(active as HTMLInputElement)?.value ?? ""}"`,
      fields: [...document.querySelectorAll("textarea, input")].flatMap(field => {
        const { value, outerHTML } = field as HTMLInputElement
        return value ? `${outerHTML.slice(0, 120)} "${value}"` : []
      }),
      stored: Object.entries(localStorage).filter(([key]) => /:(write|left-texts):/.test(key)),
      locks: held.map(({ name }) => name),
    }
  }, words)

const rowsOf = (database: Database.Database, words: string) => {
  // An error becomes the only row of its result, so a query that fails doesn't take the others
  // with it.
  const read = (sql: string, ...params: unknown[]) => {
    try {
      return database.prepare(sql).all(...params)
    } catch (error) {
      return [String(error)]
    }
  }
  return {
    lines: read("SELECT * FROM blocks WHERE instr(content, ?)", words),
    titles: read("SELECT id, title FROM objects WHERE instr(title, ?)", words),
    lastLines: read(
      `SELECT id, object_id, content, version, updated_at FROM blocks
      ORDER BY updated_at DESC LIMIT 4`,
    ),
  }
}

/** The device's database, as its file is at this moment. */
const lookAtDevice = async (page: Page, words: string) => {
  const files = await page.evaluate(async () => {
    const root = await navigator.storage.getDirectory()
    const found: [string, string][] = []
    for await (const [name, handle] of root as unknown as AsyncIterable<
      [string, FileSystemFileHandle]
    >) {
      // Files with longer endings are taken along, such as a write-ahead log, since the latest
      // changes may stand only there.
      if (!name.includes(".sqlite") || handle.kind !== "file") continue
      const bytes = new Uint8Array(await (await handle.getFile()).arrayBuffer())
      let text = ""
      // The bytes are turned into text in pieces of 8192, because each one becomes an argument of
      // the call and their number is limited. Base64 then carries them out of the page as a plain
      // string.
      for (let at = 0; at < bytes.length; at += 8192) {
        text += String.fromCharCode(...bytes.subarray(at, at + 8192))
      }
      found.push([name, btoa(text)])
    }
    return found
  })
  const folder = await mkdtemp(join(tmpdir(), "morvi-trace-"))
  try {
    for (const [name, bytes] of files) {
      // The names are kept, since SQLite finds the companion files by the name of the main one.
      await writeFile(join(folder, name), Buffer.from(bytes, "base64"))
    }
    const main = files.find(([name]) => name.endsWith(".sqlite"))
    // Without a main file there is nothing to query, but the names found still help.
    if (!main) return files.map(([name]) => name)
    const database = new Database(join(folder, main[0]))
    // Unlike the queries of rowsOf, this one has no guard of its own. If it fails, the caller's
    // attempt reports the error as the device's whole part.
    const queue = database.prepare("SELECT id, data FROM ps_crud ORDER BY id").all()
    const found = { files: files.map(([name]) => name), ...rowsOf(database, words), queue }
    database.close()
    return found
  } finally {
    await rm(folder, { recursive: true })
  }
}

/**
 * Turns a failure into text, so that a closed page or an unreadable database costs only its own
 * part of the report.
 */
const attempt = async (work: () => Promise<unknown>): Promise<unknown> => {
  try {
    return await work()
  } catch (error) {
    return String(error)
  }
}

/** Returns everything that is known of the words, as text for the report of a failed test. */
export const traceWords = async (
  { server }: TestApp,
  device: BrowserContext,
  words: string,
): Promise<string> => {
  // Pages of one device share its storage, so the first of these is enough for reading the
  // database. If there is none, JSON leaves the device out.
  const pages = device.pages().filter(page => page.url().includes("/app/"))
  const trace = {
    pages: await Promise.all(pages.map(page => attempt(() => lookAtPage(page, words)))),
    device: await attempt(async () => pages[0] && lookAtDevice(pages[0], words)),
    server: await attempt(async () => {
      const { db } = server.store!
      // instr looks for the words as they are, with upper and lower case distinguished and no
      // wildcards, here as in rowsOf.
      const setAside = db.prepare("SELECT * FROM conflicts WHERE instr(changes, ?)").all(words)
      return { ...rowsOf(db, words), setAside }
    }),
  }
  return JSON.stringify(trace, null, 1)
}
