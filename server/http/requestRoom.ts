import type { IncomingMessage, ServerResponse } from "node:http"
import { memoryFor, type Room } from "../fairness/memoryBudget.ts"

const rooms = new WeakMap<IncomingMessage, Room>()

/** Counts the memory of a request for its owner, until the client has read the answer. */
export const countRequest = (
  request: IncomingMessage,
  response: ServerResponse,
  ownerId: string,
  part: "saving" | "reading" = "reading",
): Room => {
  const room = memoryFor[part].open(ownerId, () => response.destroy())
  rooms.set(request, room)
  response.once("close", room.close)
  return room
}

const unlimited: Room = {
  ownerId: "",
  bytes: 0,
  waits: false,
  take: () => true,
  need: () => {},
  prepare: () => true,
  leave: () => {},
  moveTo: () => {},
  close: () => {},
}

export const roomOf = (request: IncomingMessage): Room => rooms.get(request) ?? unlimited
