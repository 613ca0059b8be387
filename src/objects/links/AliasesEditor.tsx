/** The other names of an object. */
import { TriangleAlert, X } from "lucide-react"
import { useEffect, useRef, useState } from "react"
import { liveObjects } from "#data/objects/findObjects.ts"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { aliasesOf, objectsCalled } from "#model/titles/objectNames.ts"
import {
  aliasEditConflicts,
  type TitleConflict,
  titleClashes,
} from "#model/titles/titleConflicts.ts"
import { parseAliases } from "#model/titles/titleKeys.ts"
import { useFieldEnd } from "#shared/controls/keptFields.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { AddValueButton } from "../properties/PropertyGrid.tsx"
import { NameConflicts } from "./NameConflicts.tsx"

/**
 * The new list of aliases. `text` may contain several names or none; they take the place of
 * `replaced`, or are added if that is null. Returns null if the edited alias no longer exists.
 */
const editAliasList = (
  aliases: readonly string[],
  replaced: string | null,
  text: string,
): readonly string[] | null => {
  const names = parseAliases(text) ?? []
  if (replaced === null) return [...new Set([...aliases, ...names])]
  const place = aliases.indexOf(replaced)
  return place < 0 ? null : [...new Set(aliases.toSpliced(place, 1, ...names))]
}

// The field for an alias, which is compared with all names during typing

interface AliasInputProps {
  readonly objectId: string
  readonly initial: string
  /**
   * Called with the text, or with null if the user gave the edit up. Returns whether the field can
   * close.
   */
  readonly onFinish: (text: string | null, byKey: boolean) => Promise<boolean>
  /**
   * Called when the page is hidden and may be closed. The user may come back and go on in the
   * field.
   */
  readonly onHidden: (text: string) => void
  readonly validate: (text: string) => readonly TitleConflict[]
  /** Conflicts that were only found while saving. */
  readonly rejected: readonly TitleConflict[]
  readonly onEdit: () => void
}

let isPointerDown = false

/**
 * Waits until the mouse button is released. If a press on a button ends the editing, that button
 * must not disappear before.
 */
const whenPointerIsUp = (run: () => void): void => {
  if (!isPointerDown) {
    run()
    return
  }
  const later = () => {
    window.removeEventListener("pointerup", later, true)
    window.removeEventListener("pointercancel", later, true)
    setTimeout(run)
  }
  window.addEventListener("pointerup", later, true)
  window.addEventListener("pointercancel", later, true)
}

const usePointerWatch = () =>
  useEffect(() => {
    const set = (isDown: boolean) => () => {
      isPointerDown = isDown
    }
    const listening = new AbortController()
    const options = { capture: true, signal: listening.signal }
    window.addEventListener("pointerdown", set(true), options)
    for (const type of ["pointerup", "pointercancel"]) {
      window.addEventListener(type, set(false), options)
    }
    return () => {
      listening.abort()
      isPointerDown = false
    }
  }, [])

const AliasInput = ({
  objectId,
  initial,
  onFinish,
  onHidden,
  validate,
  rejected,
  onEdit,
}: AliasInputProps) => {
  const [text, setText] = useState(initial)
  const [isComposing, setComposing] = useState(false)
  const latest = useRef({ text, onFinish })
  latest.current = { text, onFinish }
  /** Prevents saving the same text twice while it waits for the pointer or is being saved. */
  const state = useRef<"open" | "waiting" | "saving" | "over">("open")
  const field = useRef<HTMLInputElement>(null)
  const isGone = useRef(false)
  usePointerWatch()

  const finish = async (result: string | null, byKey = false) => {
    if (state.current === "saving" || state.current === "over") return
    state.current = "saving"
    state.current = (await latest.current.onFinish(result, byKey)) ? "over" : "open"
    if (state.current === "over") return
    const isNear = field.current?.closest("[data-aliases]")?.contains(document.activeElement)
    if (byKey && isNear) field.current?.focus()
    const hasLostFocus = isGone.current || document.activeElement !== field.current
    // The user has typed more during the saving, and has left the field since.
    if (hasLostFocus && latest.current.text !== result) finishAfterPress()
    else if (isGone.current) {
      showErrorToast(translate("objectHeader.aliasSaveFailed"), { description: result ?? "" })
    }
  }
  const finishAfterPress = () => {
    if (state.current !== "open") return
    state.current = "waiting"
    whenPointerIsUp(() => {
      if (state.current === "waiting") void finish(latest.current.text)
    })
  }
  useEffect(
    () => () => {
      isGone.current = true
    },
    [],
  )
  const isOpen = () => state.current === "open" || state.current === "waiting"
  useFieldEnd({
    leave: () => isOpen() && void finish(latest.current.text),
    hide: () => isOpen() && onHidden(latest.current.text),
  })

  const conflicts = isComposing ? [] : validate(text)
  const shown = conflicts.length ? conflicts : rejected
  return (
    <span className="grid min-w-40 flex-1 gap-1">
      <input
        ref={field}
        // biome-ignore lint/a11y/noAutofocus: It appears because somebody wants to type.
        autoFocus
        type="text"
        aria-label={translate("objectHeader.aliases")}
        aria-invalid={shown.length > 0 || undefined}
        placeholder={translate("objectHeader.aliasesSeparatedByCommas")}
        value={text}
        onChange={event => {
          setText(event.target.value)
          onEdit()
        }}
        onCompositionStart={() => setComposing(true)}
        onCompositionEnd={event => {
          setComposing(false)
          latest.current.text = event.currentTarget.value
          if (document.activeElement !== field.current) finishAfterPress()
        }}
        onBlur={() => {
          if (!isComposing) finishAfterPress()
        }}
        onKeyDown={event => {
          if (isComposingKey(event.nativeEvent)) return
          if (event.key !== "Enter" && event.key !== "Escape") return
          event.preventDefault()
          event.stopPropagation()
          void finish(event.key === "Enter" ? text : null, true)
        }}
        className="field-plain"
      />
      {shown.length > 0 && (
        <div className="px-1.5 text-xs text-destructive">
          <NameConflicts conflicts={shown} sourceId={objectId} keepSelf />
        </div>
      )}
    </span>
  )
}

interface Edit {
  /** The edited alias; null for a new one. */
  readonly alias: string | null
  /** Counts the edits, so that each gets a field of its own. */
  readonly count: number
}

type SaveResult = "saved" | "conflicts" | "aliasChanged" | "aliasSaveFailed"

export const AliasesEditor = ({ objectId }: { readonly objectId: string }) => {
  const object = useOutlineStore(({ objects }) => objects.get(objectId))
  const objects = useOutlineStore(state => state.objects)
  const [edit, setEdit] = useState<Edit | null>(null)
  const [isSaving, setSaving] = useState(false)
  const [error, setError] = useState<"aliasChanged" | "aliasSaveFailed" | null>(null)
  const [rejected, setRejected] = useState<readonly TitleConflict[]>([])
  const addButton = useRef<HTMLButtonElement>(null)
  /** The edit in which the user has typed after the last save. */
  const typedOn = useRef<number | null>(null)
  if (!object) return null
  const aliases = aliasesOf(object)
  const standing = new Map(
    aliases.map(alias => [alias, titleClashes(alias, object, objectsCalled(objects, alias))]),
  )

  const begin = (alias: string | null) => {
    setError(null)
    setRejected([])
    setEdit({ alias, count: (edit?.count ?? 0) + 1 })
  }
  /** If the focused element has disappeared, the add button gets the focus. */
  const keepKeyboard = () =>
    requestAnimationFrame(() => {
      if (document.activeElement === document.body) addButton.current?.focus()
    })
  const save = async (alias: string | null, text: string): Promise<SaveResult> => {
    const now = outlineStore.getState().objects.get(objectId)
    if (!now) return "saved"
    const before = aliasesOf(now)
    const next = editAliasList(before, alias, text)
    if (!next) return "aliasChanged"
    if (next.length === before.length && next.every((name, index) => name === before[index])) {
      return "saved"
    }
    let conflicts: readonly TitleConflict[] = []
    setSaving(true)
    const isWritten = await updateObjectFields(
      objectId,
      { properties: { aliases: next.length ? next : undefined } },
      found => {
        conflicts = found
      },
    )
    setSaving(false)
    setRejected(conflicts)
    if (conflicts.length) return "conflicts"
    return isWritten ? "saved" : "aliasSaveFailed"
  }
  const saveSoFar = async ({ alias, count }: Edit, text: string): Promise<void> => {
    if (aliasEditConflicts(object, alias, text, liveObjects()).length) return
    if ((await save(alias, text)) !== "saved") return
    const saved = parseAliases(text)?.at(-1) ?? null
    setEdit(now => (now?.count === count ? { alias: saved, count } : now))
  }
  const finish = async ({ alias, count }: Edit, text: string | null, byKey: boolean) => {
    if (text !== null && aliasEditConflicts(object, alias, text, liveObjects()).length) return false
    // Moves the focus at once, since what is typed next no longer belongs to this name.
    if (byKey) addButton.current?.focus()
    if (text !== null) {
      // Shows the new name in the list at once. The field stays in its place until it is saved.
      const replace = (name: string | null) =>
        setEdit(now => (now?.count === count ? { alias: name, count } : now))
      replace(parseAliases(text)?.at(-1) ?? null)
      typedOn.current = null
      const result = await save(alias, text)
      if (result !== "saved") replace(alias)
      if (result === "conflicts") return false
      setError(result === "saved" ? null : result)
      if (typedOn.current === count) return false
    }
    // A press that ended this edit may already have begun the next one.
    setEdit(now => (now?.count === count ? null : now))
    return true
  }
  const remove = async (alias: string) => {
    const result = await save(alias, "")
    setError(result === "aliasChanged" || result === "aliasSaveFailed" ? result : null)
    keepKeyboard()
  }

  const input = edit && (
    <AliasInput
      key={edit.count}
      objectId={objectId}
      initial={edit.alias ?? ""}
      onFinish={(text, byKey) => finish(edit, text, byKey)}
      onHidden={text => void saveSoFar(edit, text)}
      validate={text => aliasEditConflicts(object, edit.alias, text, objects.values())}
      rejected={rejected}
      onEdit={() => {
        typedOn.current = edit.count
        if (rejected.length) setRejected([])
      }}
    />
  )
  const isNew = edit && (edit.alias === null || !aliases.includes(edit.alias))
  const conflicts = [...standing.values()].flat()
  return (
    <div data-aliases="" className="flex min-w-0 flex-1 flex-wrap items-center gap-1">
      {/* One list for names and the field, so that the field is kept when its alias moves. */}
      {[...aliases, ...(isNew ? [null] : [])].map(alias =>
        alias === null || alias === edit?.alias ? (
          input
        ) : (
          <span key={`name ${alias}`} className="value-chip">
            {standing.get(alias)!.length > 0 && (
              <TriangleAlert
                aria-label={translate("nameConflicts.warning")}
                className="size-3 flex-none text-warning"
              />
            )}
            <button
              type="button"
              disabled={isSaving}
              aria-label={translate("objectHeader.editAlias", { value: alias })}
              onClick={() => begin(alias)}
            >
              {alias}
            </button>
            <button
              type="button"
              disabled={isSaving}
              data-remove=""
              aria-label={translate("objectHeader.removeAlias", { value: alias })}
              onClick={() => void remove(alias)}
            >
              <X aria-hidden />
            </button>
          </span>
        ),
      )}
      <AddValueButton
        ref={addButton}
        empty={!aliases.length && !edit}
        hint={translate("objectHeader.addAlias")}
        onClick={() => begin(null)}
      />
      {error && (
        <p role="alert" className="w-full text-xs text-destructive">
          {translate(`objectHeader.${error}`)}
        </p>
      )}
      {conflicts.length > 0 && !edit && (
        <div className="w-full text-xs text-muted-foreground">
          <NameConflicts conflicts={conflicts} sourceId={objectId} keepSelf />
        </div>
      )}
    </div>
  )
}
