/*
 * Turns the names that people write for a code language into one fixed set of ids, and tells how
 * such a block is viewed. The table is flattened once into a map that holds ids and aliases alike.
 * Loose text goes through `resolveCodeLanguage`, which cleans it and yields an id, while
 * `codeLanguageInfo` looks a name up exactly as it stands. Both end at plain text when the name is
 * unknown.
 */
import type { BlockProps } from "./block.ts"

export interface CodeLanguage {
  readonly id: string
  readonly label?: string
  /** The grammar that colours the code. */
  readonly grammar?: string
  /**
   * In lower case, since `resolveCodeLanguage` lowers its input before the lookup and would miss
   * an alias with capitals.
   */
  readonly aliases: readonly string[]
}

/**
 * The text entry has to stay first, because `codeLanguageInfo` falls back to index 0.
 */
export const codeLanguages: readonly CodeLanguage[] = [
  { id: "text", aliases: ["plaintext", "plain", "txt", "none"] },
  {
    id: "bash",
    label: "Bash / Shell",
    grammar: "bash",
    aliases: ["sh", "shell", "zsh", "console", "terminal"],
  },
  { id: "python", label: "Python", grammar: "python", aliases: ["py"] },
  {
    id: "javascript",
    label: "JavaScript",
    grammar: "javascript",
    aliases: ["js", "jsx", "mjs", "cjs"],
  },
  { id: "typescript", label: "TypeScript", grammar: "typescript", aliases: ["ts", "tsx"] },
  { id: "json", label: "JSON", grammar: "json", aliases: ["jsonc", "json5"] },
  { id: "html", label: "HTML / XML", grammar: "xml", aliases: ["xml", "svg", "vue"] },
  { id: "css", label: "CSS", grammar: "css", aliases: ["scss", "less"] },
  {
    id: "sql",
    label: "SQL",
    grammar: "sql",
    aliases: ["sqlite", "postgres", "postgresql", "mysql"],
  },
  { id: "yaml", label: "YAML", grammar: "yaml", aliases: ["yml"] },
  { id: "toml", label: "TOML / INI", grammar: "ini", aliases: ["ini", "conf", "cfg", "env"] },
  { id: "markdown", label: "Markdown", grammar: "markdown", aliases: ["md"] },
  { id: "dockerfile", label: "Dockerfile", grammar: "dockerfile", aliases: ["docker"] },
  { id: "diff", label: "Diff", grammar: "diff", aliases: ["patch"] },
  { id: "go", label: "Go", grammar: "go", aliases: ["golang"] },
  { id: "rust", label: "Rust", grammar: "rust", aliases: ["rs"] },
  { id: "java", label: "Java", grammar: "java", aliases: [] },
  { id: "kotlin", label: "Kotlin", grammar: "kotlin", aliases: ["kt"] },
  { id: "swift", label: "Swift", grammar: "swift", aliases: [] },
  { id: "c", label: "C", grammar: "c", aliases: ["h"] },
  { id: "cpp", label: "C++", grammar: "cpp", aliases: ["c++", "cc", "hpp"] },
  { id: "ruby", label: "Ruby", grammar: "ruby", aliases: ["rb"] },
  { id: "php", label: "PHP", grammar: "php", aliases: [] },
  { id: "mermaid", aliases: ["mmd"] },
  { id: "tikz", grammar: "latex", aliases: ["tikzjax", "tikzpicture", "pgf"] },
  { id: "math", aliases: ["latex", "tex", "katex", "equation"] },
]

/**
 * If two entries shared a name, the later one would win. Grammars are not names here: "latex"
 * leads to math, although tikz is coloured with that grammar.
 */
const languageByName = new Map(
  codeLanguages.flatMap(language =>
    [language.id, ...language.aliases].map(name => [name, language]),
  ),
)

/** The language that a text after a code fence means. */
export const resolveCodeLanguage = (text: string | null | undefined): string => {
  const name = (text ?? "").trim().toLowerCase()
  // A prefix is enough, so "mermaid{init}" counts too, although its first word is not in the map.
  if (name.startsWith("mermaid")) return "mermaid"
  // The whole text is tried first, then its first word: "py title=x" is no name, but "py" leads to
  // python.
  const language = languageByName.get(name) ?? languageByName.get(name.split(/\s/)[0]!)
  return language?.id ?? "text"
}

/** The language of an id or alias; anything else is plain text. */
export const codeLanguageInfo = (id: string | null | undefined): CodeLanguage =>
  languageByName.get(id ?? "") ?? codeLanguages[0]!

/**
 * Compares ids, not aliases: "mmd" gives false until it is resolved to "mermaid".
 */
export const isDiagramLanguage = (id: unknown): boolean => id === "mermaid" || id === "tikz"

export const codeViewModes = ["code", "both", "diagram"] as const

export type CodeView = (typeof codeViewModes)[number]

/** What a diagram's code block shows. */
export const codeViewOf = (props: BlockProps | undefined): CodeView =>
  props?.codeView === "code" || props?.codeView === "both" ? props.codeView : "diagram"
