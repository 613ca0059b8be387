import { AppError } from "#model/errors/appError.ts"
import { syncDatabase } from "./syncDatabase.ts"

/** The home note until the space is known, and for good when no database can be opened. */
const fallbackHomeId = "3ecab890-b744-437e-ab34-16b316922858"

const current = { spaceId: "", userId: "", homeId: fallbackHomeId }

/** Empty until the space has been read. */
export const currentSpaceId = (): string => current.spaceId

/** Empty until the user has been read. */
export const currentUserId = (): string => current.userId

export const homeObjectId = (): string => current.homeId

/** To be called after the open, whose first sync brings the space. */
export const readSpaceAndUser = async (): Promise<void> => {
  const space = await syncDatabase.getOptional<{ id: string; home_object_id: string | null }>(
    "SELECT id, home_object_id FROM spaces ORDER BY created_at LIMIT 1",
  )
  if (!space) throw new AppError("errors.databaseNotOpen")
  const user = await syncDatabase.getOptional<{ id: string }>("SELECT id FROM users LIMIT 1")
  current.spaceId = space.id
  if (space.home_object_id) current.homeId = space.home_object_id
  current.userId = user?.id ?? ""
}
