// The Android shell runs this in the page. A web view can't save what the page has made itself: the
// file goes to the shell in pieces, each after the shell has taken the one before.
;(() => {
  if (!["/app/", "/app/index.html", "/app/sign-in"].includes(location.pathname)) return

  const largestFile = 100 * 1024 * 1024
  const pieceSize = 65_536
  const ackTimeout = 30_000

  const send = message =>
    window.morviAndroid.postMessage(JSON.stringify({ type: "attachment", ...message }))

  /** The step that waits for its ack. */
  let waiting = null

  window.morviAttachmentAck = (id, seq, ok) => {
    // An ack for another file or an earlier step is ignored, and anything but `true` counts as a
    // refusal.
    if (waiting?.id === id && waiting.seq === seq) waiting.settle(ok === true)
  }

  const step = message =>
    new Promise((resolve, reject) => {
      const { id, seq } = message
      const settle = ok => {
        clearTimeout(timer)
        waiting = null
        if (ok) resolve()
        else reject(new Error("The shell didn't take it"))
      }
      // After 30 seconds without an ack the timer calls `settle(false)`, which rejects the step.
      // `waiting` is set before sending, so that even an immediate ack finds it.
      const timer = setTimeout(settle, ackTimeout, false)
      waiting = { id, seq, settle }
      send(message)
    })

  const toBase64 = async blob => {
    const bytes = new Uint8Array(await blob.arrayBuffer())
    // Each piece is encoded by itself and has to be decoded by itself: 65,536 bytes aren't a
    // multiple of three, so a full piece ends in padding.
    return btoa(Array.from(bytes, byte => String.fromCharCode(byte)).join(""))
  }

  const save = async (id, address, name) => {
    const blob = await (await fetch(address)).blob()
    if (blob.size > largestFile) throw new Error("The file is too large")
    let seq = 0
    await step({ op: "begin", id, seq, size: blob.size, name: name || "附件", mime: blob.type })
    // A file of 150,000 bytes goes as begin 0, chunks 1 to 3 and end 4; an empty one as begin 0
    // and end 1.
    for (let start = 0; start < blob.size; start += pieceSize) {
      seq += 1
      const data = await toBase64(blob.slice(start, start + pieceSize))
      await step({ op: "chunk", id, seq, data })
    }
    await step({ op: "end", id, seq: seq + 1 })
  }

  let isBusy = false

  const run = async (address, name) => {
    // There is a single `waiting` slot, so a second download is turned down, not queued.
    if (isBusy) {
      send({ op: "busy" })
      return
    }
    isBusy = true
    const id = crypto.randomUUID()
    try {
      await save(id, address, name)
    } catch {
      send({ op: "abort", id })
    } finally {
      waiting = null
      isBusy = false
    }
  }

  document.addEventListener(
    "click",
    event => {
      const link = event.target instanceof Element ? event.target.closest("a[download]") : null
      // Only files that this page's origin has made are taken over; other download links keep
      // their usual behaviour.
      if (!link?.href.startsWith?.(`blob:${location.origin}/`)) return
      event.preventDefault()
      run(link.href, link.download).catch(() => {})
    },
    true,
  )
})()
