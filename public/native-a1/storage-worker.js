// The Android shell starts this as a worker, to learn whether the web view can hold the notes and
// still has what it was given the last time.
;(() => {
  const fileName = "morvi-a1-storage-probe-v1"
  const lockName = "morvi-a1-storage-probe"
  const marker = "morvi-a1-persisted-v1"
  const emptyModule = new Uint8Array([0, 97, 115, 109, 1, 0, 0, 0])

  /** Whether the marker was there; afterwards it is. */
  const renewMarker = async file => {
    const access = await file.createSyncAccessHandle()
    try {
      const bytes = new Uint8Array(128)
      const length = access.read(bytes, { at: 0 })
      const restored = new TextDecoder().decode(bytes.subarray(0, length)) === marker
      access.truncate(0)
      access.write(new TextEncoder().encode(marker), { at: 0 })
      access.flush()
      return restored
    } finally {
      access.close()
    }
  }

  const probe = async () => {
    if (!isSecureContext) throw new Error("The page is not secure")
    await WebAssembly.instantiate(emptyModule)
    const folder = await navigator.storage.getDirectory()
    const file = await folder.getFileHandle(fileName, { create: true })
    return navigator.locks.request(lockName, () => renewMarker(file))
  }

  self.onmessage = async () => {
    try {
      self.postMessage({ ok: true, restored: await probe() })
    } catch {
      self.postMessage({ ok: false })
    }
  }
})()
