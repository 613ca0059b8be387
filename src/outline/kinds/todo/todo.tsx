import { plainLayout, type RowKind } from "../rowKind.ts"
import { TodoCheckbox } from "./TodoCheckbox.tsx"
import "./todo.css"

export const todo: RowKind = { marker: row => <TodoCheckbox {...row} />, hasHandle: true }

export const done: RowKind = { ...todo, layout: { ...plainLayout, text: "row-done" } }
