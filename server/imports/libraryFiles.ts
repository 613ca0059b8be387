/** Reads the package of an exported library line by line, since its tables can be of any size. */

import {
  packageFormat,
  type packageTables,
  packageVersion,
} from "#exchange/library/libraryFormat.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import {
  type ImportPackage,
  type PackageFile,
  PackageRefused,
  parsePackedJson,
} from "./openPackage.ts"

type Json = Readonly<Record<string, unknown>>

export interface LibraryFiles {
  readonly homeObjectId: string | null
  /** ISO text. */
  readonly exportedAt: string
  readonly keepsIds: boolean
  rows(table: keyof typeof packageTables | "unsent"): AsyncIterable<Json>
  /** The files by their ids. */
  readonly assets: ReadonlyMap<string, PackageFile>
}

const longestLine = 64 * 1024 ** 2

async function* readRows(file: PackageFile | undefined): AsyncGenerator<Json> {
  if (!file) return
  const decoder = new TextDecoder()
  let rest = ""
  const parse = (line: string): Json => {
    const row = parsePackedJson(line)
    if (!isRecord(row)) throw new PackageRefused("corrupt_package")
    return row
  }
  for await (const chunk of file.chunks()) {
    const [first = "", ...lines] = decoder.decode(chunk, { stream: true }).split("\n")
    rest += first
    if (rest.length > longestLine) throw new PackageRefused("too_big_to_process")
    if (lines.length === 0) continue
    lines.unshift(rest)
    rest = lines.pop()!
    for (const line of lines) if (line) yield parse(line)
  }
  if (rest) yield parse(rest)
}

const placeOf = ({ part, sort_key: key }: Json): string => `${part} ${key}`

/**
 * Sorts the blocks of a note so that parents come before their children. Blocks with a missing parent, or
 * in a cycle of parents, move to the top level.
 */
const sortTopDown = (blocks: readonly Json[]): Json[] => {
  const byParent = new Map<unknown, Json[]>()
  const own = new Set(blocks.map(({ id }) => id))
  for (const block of blocks.toSorted((a, b) => (placeOf(a) < placeOf(b) ? -1 : 1))) {
    const parent = own.has(block.parent_id) ? block.parent_id : null
    const siblings = byParent.get(parent)
    if (siblings) siblings.push(block)
    else byParent.set(parent, [block])
  }
  const ordered: Json[] = []
  const add = (parent: unknown) => {
    for (const block of byParent.get(parent) ?? []) ordered.push(block)
    byParent.delete(parent)
  }
  add(null)
  for (let at = 0; at < ordered.length || byParent.size > 0; at++) {
    if (at < ordered.length) add(ordered[at]!.id)
    else {
      const [parent, [first, ...rest]] = [...byParent][0]! as [unknown, [Json, ...Json[]]]
      ordered.push({ ...first, parent_id: null })
      if (rest.length > 0) byParent.set(parent, rest)
      else byParent.delete(parent)
    }
  }
  return ordered
}

/** Sorts the blocks of each object like this. All blocks of an object must follow one another. */
export async function* sortBlocksTopDown(rows: AsyncIterable<Json>): AsyncGenerator<Json> {
  let blocks: Json[] = []
  for await (const row of rows) {
    if (blocks.length > 0 && blocks[0]!.object_id !== row.object_id) {
      yield* sortTopDown(blocks)
      blocks = []
    }
    blocks.push(row)
  }
  yield* sortTopDown(blocks)
}

const assetPath = /^notes\/assets\/([\da-f]{64})(?:\.\w+)?$/

export const openLibrary = async ({ files }: ImportPackage): Promise<LibraryFiles> => {
  const path = [...files.keys()].find(name => /(?:^|\/)manifest\.json$/.test(name))
  const file = path === undefined ? undefined : files.get(path)
  const isSmall = file !== undefined && file.size < longestLine
  const manifest = isSmall ? parsePackedJson((await file.read()).toString()) : null
  if (!file || !isRecord(manifest) || manifest.format !== packageFormat) {
    throw new PackageRefused("not_plenkos_export")
  }
  if (Number(manifest.version) > packageVersion) throw new PackageRefused("newer_version")
  // People who unpack the file and pack it again may put everything into a folder.
  const root = file.path.slice(0, -"manifest.json".length)
  if (!files.has(`${root}data/objects.jsonl`)) throw new PackageRefused("corrupt_package")
  const assets = new Map<string, PackageFile>()
  for (const [name, asset] of files) {
    const id = name.startsWith(root) ? assetPath.exec(name.slice(root.length))?.[1] : undefined
    if (id !== undefined) assets.set(id, asset)
  }
  return {
    homeObjectId: typeof manifest.homeObjectId === "string" ? manifest.homeObjectId : null,
    exportedAt: String(manifest.exportedAt ?? ""),
    keepsIds: manifest.keepsIds === true,
    rows: table => readRows(files.get(`${root}data/${table}.jsonl`)),
    assets,
  }
}
