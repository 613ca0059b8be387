/**
 * Whether the work takes far more than four times as long for four times the size, as it does when it goes
 * through everything for each part of it. Only processor time counts, so that a busy machine changes little.
 */
export const growsTooFast = (work: (size: number) => unknown, size: number): boolean => {
  const timeOf = (size: number): number => {
    const started = process.cpuUsage()
    work(size)
    const { user, system } = process.cpuUsage(started)
    return (user + system) / 1000
  }
  const quarter = timeOf(size / 4)
  return timeOf(size) > 10 * quarter + 200
}
