/*
 * Follows a file that is added offline and missing from the list of files to send, through four
 * ways in which its page can end. After the phone is reopened, the file has to reach the laptop
 * and its block has to be in the phone's database.
 */
import { expect, test } from "vitest"
import { createNote, line, openOn, topBlocks } from "../../../harness/openNotes.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevices, reopen } = testDevices()

/**
 * The flag tells whether the block's save is flushed before the page ends.
 */
const ends: readonly (readonly [string, boolean, (page: TestClient) => void])[] = [
  ["closed before its block is stored", false, page => page.closeTab()],
  ["killed before its block is stored", false, page => page.kill()],
  ["closed after that", true, page => page.closeTab()],
  ["in a browser that crashes after that", true, page => page.crash(Date.now() - 5)],
]

test.each(ends)(
  "a file that the list had no room for is sent when its page is %s",
  async (name, isStored, end) => {
    const [phone, laptop] = await openDevices()
    const { data } = phone
    const note = await createNote(phone, "Plan", line("one"))
    await openOn([phone], note)
    // The device believes that the server has all of its files.
    const known = () => data.safeLocalStorage()?.getItem("plenk-os:files-known-to")
    await waitUntil(known, "the answer about lost files")
    phone.goOffline()

    const props = await data.fileAssetProps(new File([name], "notes.txt"))
    // As if the database had had no room for the list.
    await data.syncDatabase.execute("DELETE FROM local_files")
    const target = data.mediaTarget(topBlocks(phone, note)[0]!)!
    data.insertMediaBlocks(target, [{ kind: "file", content: [], props }])
    if (isStored) await data.flushSaves()
    end(phone)

    const next = await reopen(phone)
    next.data.startAssetUploads(next.data.readLocalAsset)
    // Reading fails on the laptop until the file is there, so a rejection means "not yet" and the
    // wait goes on.
    const isThere = () =>
      laptop.data.readAsset(props.assetId).then(
        () => true,
        () => false,
      )
    await waitUntil(isThere, "the file on the other device")
    const { rows } = await next.data.dataStore.readBlocks({ objectId: note })
    expect(rows.map(({ kind }) => kind)).toContain("file")
  },
)
