let audio: AudioContext | null = null

/** A short drop, for notes of the graph that are clicked. */
export const playClickSound = (): void => {
  if (document.visibilityState !== "visible") return
  try {
    audio ??= new AudioContext()
    if (audio.state === "suspended") audio.resume().catch(() => {})
    const start = audio.currentTime + 0.005
    const tone = audio.createOscillator()
    const volume = audio.createGain()
    tone.frequency.setValueAtTime(900, start)
    tone.frequency.exponentialRampToValueAtTime(260, start + 0.07)
    volume.gain.setValueAtTime(0.0001, start)
    volume.gain.exponentialRampToValueAtTime(0.35, start + 0.005)
    volume.gain.exponentialRampToValueAtTime(0.0001, start + 0.07)
    tone.connect(volume).connect(audio.destination)
    tone.start(start)
    tone.stop(start + 0.09)
  } catch {
    // A page without sound is still a page.
  }
}
