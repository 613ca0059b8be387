/*
 * Lets two devices of one account export their library while the server can be told to refuse
 * files or to take edits slowly. Two variables steer this: the intercepting function reads them at
 * each request, and the test changes them between its three exports. The first two exports lack
 * pictures that only the phone has; the third has everything, including a note written just before
 * it. Each result is checked on both devices, and the last archive is unpacked to look at its
 * files.
 */
import { expect, test } from "vitest"
import { pause } from "#shared/lib/pause.ts"
import { json } from "../server/http/reply.ts"
import { unzip } from "./importPackages.ts"
import { createNote, line, openOn, settle } from "./openNotes.ts"
import type { TestClient } from "./testClient.ts"
import { testDevices } from "./testDevices.ts"
import { waitUntil } from "./waitUntil.ts"

let takesFiles = true
/** The time by which uploads are delayed. */
let textMs = 0

const { openDevices } = testDevices({
  intercept: async ({ url }, next) => {
    if (url === "/api/assets/presign" && !takesFiles) return json({ error: "too_large" }, 413)
    // The delay is read at the time of the request, so a change in the test counts from the next
    // upload on.
    if (url === "/api/sync/upload") await pause(textMs)
    return next()
  },
})

/** The last of `count` exports when it has ended, and what the settings offer then. */
const lastExport = async ({ data }: TestClient, count: number) => {
  const jobs = () => data.exportJobsStore.getState().jobs
  // The newest job stands first. Waiting for the exact count keeps an earlier, finished export
  // from passing for the one just begun.
  await waitUntil(() => jobs().length === count && jobs()[0]!.finishedAt, `export ${count}`)
  const { id, error } = jobs()[0]!
  return { id, error, ...data.libraryExportAvailability(jobs(), Date.now()) }
}

/**
 * The first answer only names the address of the archive, which a second request then fetches.
 */
const download = async ({ data }: TestClient, id: string) => {
  const { url } = await (await data.plainFetch(`/api/exports/${id}/download`)).json()
  return unzip(Buffer.from(await (await data.plainFetch(url)).arrayBuffer()))
}

test("an export has what was just written, and says on every device when a photo is still on another", async () => {
  const devices = await openDevices()
  const [laptop, phone] = devices
  for (const { data } of devices) {
    data.startAssetUploads(data.readLocalAsset)
    data.watchExportJobs()
  }
  // Refusing has to begin before the pictures are stored, or they could reach the server at once.
  takesFiles = false
  const store = (text: string, type: string) => phone.data.storeAsset(new Blob([text], { type }))
  const photo = await store("GIF89a of the sea", "image/gif")
  const map = await store("<svg/>", "image/svg+xml")
  const trip = await createNote(
    phone,
    "Trip",
    { kind: "image", content: [], props: { assetId: photo } },
    { kind: "diagram", content: [], props: { previewId: map } },
  )
  await openOn(devices, trip)
  // The note's text has reached the server now, which is why the phone later reports no unsent
  // edits, just two files.
  await settle(phone)
  const lacking = { error: "incomplete", canExport: true }

  await laptop.data.beginExport()
  for (const device of devices) expect(await lastExport(device, 1)).toMatchObject(lacking)

  await phone.data.beginExport()
  // On the phone, which has the files itself, the export doesn't begin but first says what is
  // unsent. The count of jobs thus becomes 2 only through exportWithoutUnsent.
  const { unsent } = phone.data.exportStartStore.getState()
  expect(unsent).toEqual({ edits: false, files: 2, notes: [trip] })
  await phone.data.exportWithoutUnsent()
  for (const device of devices) expect(await lastExport(device, 2)).toMatchObject(lacking)

  takesFiles = true
  // The upload of "Evening" now takes at least 1.5 seconds, so the export is asked for while the
  // text is still on its way and has to wait for it.
  textMs = 1500
  await createNote(phone, "Evening", line("The sun sets"))
  await phone.data.beginExport()
  for (const device of devices) {
    expect(await lastExport(device, 3)).toMatchObject({ error: null, canExport: false })
  }
  const files = await download(laptop, (await lastExport(laptop, 3)).id)
  // Other programs recognise pictures by the endings of their names.
  for (const [name, content] of [
    [`${photo}.gif`, "GIF89a of the sea"],
    [`${map}.svg`, "<svg/>"],
  ] as const) {
    expect(files.get("notes/Trip.md")).toContain(`](assets/${name})`)
    expect(files.get(`notes/assets/${name}`)).toBe(content)
  }
  // This text was the delayed one; finding it proves that the export didn't overtake the upload.
  expect(files.get("data/blocks.jsonl")).toContain("The sun sets")
})
