/** What each account may hold in memory of one kind of thing, however many of them it asks for. */
interface Room {
  /** False, and nothing taken, when the account has too much already. */
  take(accountId: string, bytes: number): boolean
  leave(accountId: string, bytes: number): void
}

export const createRoom = (mostBytes: number): Room => {
  const taken = new Map<string, number>()
  const change = (accountId: string, bytes: number): void => {
    const all = (taken.get(accountId) ?? 0) + bytes
    if (all === 0) taken.delete(accountId)
    else taken.set(accountId, all)
  }
  return {
    take: (accountId, bytes) => {
      if ((taken.get(accountId) ?? 0) + bytes > mostBytes) return false
      change(accountId, bytes)
      return true
    },
    leave: (accountId, bytes) => change(accountId, -bytes),
  }
}
