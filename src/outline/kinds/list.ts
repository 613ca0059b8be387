// All kinds of blocks, each under its name in stored notes.
export { callout } from "./callout/callout.tsx"
export { code } from "./code/code.tsx"
export { divider } from "./divider/divider.tsx"
export { h1, h2, h3, h4 } from "./heading/heading.ts"
export { bullet, numbered } from "./list/list.ts"
export { quote } from "./quote/quote.ts"
export { task, text } from "./text/text.ts"
export { done, todo } from "./todo/todo.tsx"
