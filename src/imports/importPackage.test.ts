/*
 * Builds picked folders and files in memory, runs them through the functions of importPackage.ts
 * and compares what is chosen, packed or refused. Scanning looks at paths and sizes alone, so
 * those cases work with faked sizes, and refusals are compared by their message. Packing really
 * produces a zip file, which is opened again with `ZipReader` to check its entries. The tests
 * share no state, since every case makes its own files.
 */
import { BlobReader, TextWriter, ZipReader } from "@zip.js/zip.js/lib/zip-core-custom.js"
import { expect, test } from "vitest"
import { zipOf } from "../../harness/importPackages.ts"
import {
  checkImportFile,
  packImportFolder,
  packUnpackedLibrary,
  scanImportFolder,
} from "./importPackage.ts"

const mebibyte = 1024 ** 2

const fileOf = (path: string, size = 3, lastModified = 1_700_000_000_000): File => {
  const file = new File(["abc"], path.split("/").at(-1)!, { lastModified })
  // Own properties hide the read-only getters of `File`. The content stays three bytes long, so a
  // drawing of 25 MiB costs no memory.
  return Object.defineProperties(file, {
    webkitRelativePath: { value: `Vault/${path}` },
    ...(size !== 3 && { size: { value: size } }),
  })
}

/**
 * Returns the message instead of the list if the folder is refused, so that both outcomes fit one
 * `expect`. Index 1 holds the notes.
 */
const scan = (source: "obsidian" | "logseq", ...files: readonly File[]) => {
  try {
    const { name, notes, images, config, skipped } = scanImportFolder(source, files)
    const paths = (list: readonly { path: string }[]) => list.map(({ path }) => path)
    return [
      name,
      paths(notes),
      paths(images),
      config?.path ?? null,
      paths([...skipped.notes, ...skipped.drawings]),
    ]
  } catch (error) {
    return (error as Error).message
  }
}

test("notes, pictures and the configuration are chosen by name and size", () => {
  // The limit itself still passes: `a.md` has exactly 1 MiB and stays, `b.md` has one byte more
  // and is skipped. Drawings have a higher limit. The settings file is found although its folder
  // is hidden, because it is looked up before hidden paths are dropped.
  expect(
    scan(
      "obsidian",
      fileOf(".obsidian/daily-notes.json"),
      fileOf("a.md", mebibyte),
      fileOf("b.md", mebibyte + 1),
      fileOf("d.excalidraw", 15 * mebibyte),
      fileOf("e.excalidraw.md", 25 * mebibyte),
      fileOf(".git/x.md"),
      fileOf("node_modules/y/z.md"),
      fileOf("img/p.PNG"),
    ),
  ).toEqual([
    "Vault",
    ["a.md", "d.excalidraw"],
    ["img/p.PNG"],
    ".obsidian/daily-notes.json",
    ["b.md", "e.excalidraw.md"],
  ])
  // With the settings file present, a note may lie anywhere outside the `logseq` folder.
  expect(
    scan("logseq", fileOf("logseq/config.edn"), fileOf("logseq/bak/a.md"), fileOf("b.md")),
  ).toEqual(["Vault", ["b.md"], [], "logseq/config.edn", []])
  expect(scan("logseq", fileOf("pages/a.md"))[1]).toEqual(["pages/a.md"])
  expect(scan("logseq", fileOf("a.md"))).toBe("imports.notLogseqGraph")
  // Settings without a single note are refused as well.
  expect(scan("obsidian", fileOf(".obsidian/app.json"))).toBe("imports.notObsidianVault")
  expect(scan("obsidian", fileOf("a.md", 2 * mebibyte))).toBe("imports.allNotesTooLarge")
})

test("a folder becomes one package that begins with its manifest", async () => {
  // Both names are equal after NFC normalization, so the second one gets a number.
  const files = [fileOf("caf\u00e9.md"), fileOf("cafe\u0301.md", 3, 0), fileOf("p.png")]
  const steps: string[] = []
  const file = await packImportFolder(scanImportFolder("obsidian", files), (done, total) =>
    steps.push(`${done}/${total}`),
  )
  expect([file.name, steps]).toEqual(["Vault.zip", ["0/3", "1/3", "2/3", "3/3"]])
  const entries = await new ZipReader(new BlobReader(file)).getEntries()
  const [first] = entries
  if (!first || first.directory) throw new Error("no manifest")
  expect(first.filename).toBe("plenk-os-folder.json")
  expect(JSON.parse(await first.getData(new TextWriter()))).toEqual({
    format: "plenk-os-folder",
    source: "obsidian",
    name: "Vault",
    files: { "caf\u00e9.md": 1_700_000_000_000, "caf\u00e9 (2).md": 0, "p.png": 1_700_000_000_000 },
  })
  // Method 0 means stored without compression.
  expect(entries.find(({ filename }) => filename === "p.png")?.compressionMethod).toBe(0)
})

test("an exported library that was unpacked is packed again, unless its notes were edited", async () => {
  // Equals the default `lastModified` of `fileOf`, so the notes count as unedited.
  const exportedAt = new Date(1_700_000_000_000).toISOString()
  const manifest = (format: string) =>
    Object.defineProperty(
      new File([JSON.stringify({ format, exportedAt })], "manifest.json"),
      "webkitRelativePath",
      { value: "library/manifest.json" },
    )
  const content = ["data/objects.jsonl", "notes/Plan.md", "notes/assets/a.png", "notes/.DS_Store"]
  const files = [manifest("plenk-os-export"), ...content.map(path => fileOf(path))]
  const library = await packUnpackedLibrary(files)
  expect(library?.name).toBe("library.zip")
  const entries = await new ZipReader(new BlobReader(library!)).getEntries()
  // Sorted, because several workers add the entries and their order isn't fixed.
  expect(entries.map(({ filename }) => filename).sort()).toEqual([
    "data/objects.jsonl",
    "manifest.json",
    "notes/assets/a.png",
  ])
  // 90 seconds after the export, beyond the 60 seconds that writing the files may take.
  const edited = fileOf("notes/Other.md", 3, 1_700_000_090_000)
  expect(await packUnpackedLibrary([...files, edited])).toBeNull()
  expect(await packUnpackedLibrary([manifest("other"), ...files.slice(1)])).toBeNull()
})

test("what stays out of an export of memos is named before its upload", async () => {
  const check = async (files: Readonly<Record<string, string>>) => {
    const file = new File([new Uint8Array(await zipOf(files))], "memos.zip")
    // A null result means that the whole file is imported, which becomes an empty list here.
    const { others = [] } = (await checkImportFile("flomo", file))?.skipped ?? {}
    return others.map(({ path }) => path)
  }
  const whole = { "me/index.html": "<p>", "me/style.css": "", "me/file/a.png": "", "me/.x": "" }
  expect(await check(whole)).toEqual([])
  expect(await check({ ...whole, "me/file/a.m4a": "" })).toEqual(["me/file/a.m4a"])
  await expect(check({ "a.m4a": "" })).rejects.toThrow("imports.notFlomoExport")
})
