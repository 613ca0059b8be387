import { accountPref } from "#data/prefs/accountPrefs.ts"
import { textCodec } from "#data/prefs/preference.ts"
import type { Issue } from "#model/errors/appError.ts"
import { conversionClasses } from "#model/snapshots/convertBlocks.ts"
import { createStateStore } from "#model/store/stateStore.ts"

interface ConversionState {
  /** The block that is to become a note; null while the dialog is closed. */
  readonly request: {
    readonly sourceId: string
    readonly blockId: string
    readonly pane: string
  } | null
  /** The reason why a conversion without a dialog has failed. */
  readonly error: Issue | string | null
}

export const conversionStore = createStateStore<ConversionState>({ request: null, error: null })

export const openConversion = (sourceId: string, blockId: string, pane: string): void =>
  conversionStore.setState({ request: { sourceId, blockId, pane } })

export const closeConversion = (): void => conversionStore.setState({ request: null })

export type ConversionClass = (typeof conversionClasses)[number]

/** The type that the user chose last. */
export const conversionClassPref = accountPref<ConversionClass>(
  "conversionClass",
  textCodec({
    parse: raw => conversionClasses.find(classId => classId === raw) ?? conversionClasses[0]!,
    serialize: classId => classId,
  }),
)
