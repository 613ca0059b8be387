/**
 * What the players of the sites understand: jumping to a time, then playing on. Null for a site whose
 * player listens to nobody.
 */
export const playerMessages = (provider: unknown, seconds: number): readonly object[] | null => {
  if (provider === "youtube") {
    const command = (func: string, ...args: unknown[]) => ({ event: "command", func, args })
    return [command("seekTo", seconds, true), command("playVideo")]
  }
  if (provider === "vimeo") {
    return [{ method: "setCurrentTime", value: seconds }, { method: "play" }]
  }
  return null
}
