/** How notes are shown: four choices that share one preference of the account. */
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { accountPref } from "./accountPrefs.ts"
import { currentPref, devicePref, onPrefsFollowRemote, setPref, textCodec } from "./preference.ts"

export type LinkStyle = "chip" | "link"

interface EditorPrefs {
  /** The property tables of notes start collapsed. */
  readonly propertiesCollapsed: boolean
  /** Notes use the full width. */
  readonly wide: boolean
  /** Links to notes look like chips with an icon, or like underlined text. */
  readonly linkStyle: LinkStyle
  /** The agency parts of notes start collapsed. */
  readonly agencyCollapsed: boolean
}

const parseEditorPrefs = (text: string | null): EditorPrefs => {
  const parsed = parseJsonText(text)
  const stored = isRecord(parsed) ? parsed : {}
  return {
    propertiesCollapsed: stored.propertiesCollapsed === true,
    wide: stored.wide === true,
    linkStyle: stored.linkStyle === "link" ? "link" : "chip",
    agencyCollapsed: stored.agencyCollapsed === true,
  }
}

const editorPref = accountPref<EditorPrefs>(
  "editor",
  textCodec({ parse: parseEditorPrefs, serialize: prefs => JSON.stringify(prefs) }),
)

interface EditorPrefsState extends EditorPrefs {
  /** The objects whose property tables the user opened or closed, until the page is closed. */
  readonly toggled: ReadonlyMap<string, boolean>
}

export const editorPrefsStore = createStateStore<EditorPrefsState>({
  ...editorPref.read(),
  toggled: new Map(),
})

const { getState, setState } = editorPrefsStore

onPrefsFollowRemote([editorPref], () => setState(editorPref.read()))

const saveEditorPrefs = (): void => {
  const { propertiesCollapsed, wide, linkStyle, agencyCollapsed } = getState()
  setPref(editorPref, { propertiesCollapsed, wide, linkStyle, agencyCollapsed })
}

const change = (prefs: Partial<EditorPrefsState>): void => {
  setState(prefs)
  saveEditorPrefs()
}

export const setLinkStyle = (linkStyle: LinkStyle): void => change({ linkStyle })

export const setPropertiesCollapsedDefault = (propertiesCollapsed: boolean): void =>
  change({ propertiesCollapsed, toggled: new Map() })

export const setAgencyCollapsed = (agencyCollapsed: boolean): void => {
  if (agencyCollapsed !== getState().agencyCollapsed) change({ agencyCollapsed })
}

export const toggleWideLayout = (): void => change({ wide: !getState().wide })

/** The pages on which the user can choose the full width. */
export const wideLayoutRoute = (path: string): boolean =>
  path.startsWith("/o/") ||
  path === "/health-check" ||
  path === "/journal" ||
  path.startsWith("/journal/")

// The property table of one object

/** The properties of a task start open, since people open a task to see its dates and state. */
export const arePropertiesCollapsed = (
  { propertiesCollapsed, toggled }: EditorPrefsState,
  { id, objectClassId }: Pick<ObjectRecord, "id" | "objectClassId">,
): boolean => toggled.get(id) ?? (propertiesCollapsed && objectClassId !== classIds.task)

export const setPropertiesToggled = (objectId: string, collapsed: boolean): void =>
  setState(({ toggled }) => ({ toggled: new Map(toggled).set(objectId, collapsed) }))

export const usePropertiesCollapsed = (object: ObjectRecord): boolean =>
  useStateStore(editorPrefsStore, state => arePropertiesCollapsed(state, object))

// The look of links

const applyLinkStyle = (style: LinkStyle): void =>
  document.documentElement.setAttribute("data-link-style", style)

/** Called once at start-up. */
export const followLinkStyle = (): void => {
  applyLinkStyle(getState().linkStyle)
  editorPrefsStore.subscribe(({ linkStyle }, previous) => {
    if (linkStyle !== previous.linkStyle) applyLinkStyle(linkStyle)
  })
}

/** While it is on, pressing a text doesn't start editing. The native shells switch it. */
export const readingModePref = devicePref<boolean>(
  "plenk-os:reading-mode",
  textCodec({ parse: raw => raw === "on", serialize: isOn => (isOn ? "on" : null) }),
)

/**
 * Whether the application may set the caret by itself. On a phone that would bring up the keyboard.
 */
export const maySetCaret = (): boolean => !hasCoarsePointerOnly() && !currentPref(readingModePref)
