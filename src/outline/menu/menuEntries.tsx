/** All entries of the block menu: when they appear, their labels and what they do. */
import {
  ArrowLeftRight,
  Box,
  ChevronsUpDown,
  Copy,
  Link,
  type LucideIcon,
  MonitorSmartphone,
  Parentheses,
  Pilcrow,
  RefreshCw,
  SquareCheck,
  SquareDashed,
  Trash2,
  ZoomIn,
} from "lucide-react"
import type { ComponentType } from "react"
import { flushSync } from "react-dom"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import {
  appLinksAvailable,
  copyBlockReference,
  copyNoteAppLink,
  copyNoteWebLink,
} from "#core/navigation/links/linkSharing.ts"
import { describeLinkBlock, linkToZevrinEmbed } from "#data/assets/linkServices.ts"
import { maySetCaret } from "#data/prefs/editorPrefs.ts"
import { copyBlocks } from "#editor/content/blockClipboard.ts"
import { objectTitleOrMissing } from "#editor/content/linkLooks.ts"
import { linkDisplayIcons } from "#editor/links/linkDisplayIcons.ts"
import {
  blockStyleHint,
  blockStyleLabel,
  blockStyles,
  setKindAction,
} from "#editor/menus/blockStyles.ts"
import { type Block, objectParts } from "#model/blocks/block.ts"
import { isKnownKind, kindHolds } from "#model/blocks/blockKinds.ts"
import { childrenOf, isAncestor } from "#model/blocks/treeReading.ts"
import { contentDisplayText, contentRefs } from "#model/content/contentText.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  canExpandEmbed,
  type EmbedDisplay,
  embedDisplayOf,
  embeddedObjectId,
} from "#model/kinds/embedDisplay.ts"
import { type LinkDisplay, linkBlockSource, linkDisplayOptions } from "#model/links/linkBlocks.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { hasParts } from "#model/objects/classRegistry.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { holdsCaret, isUnit } from "#model/ops/blockContent.ts"
import type { TreeOp } from "#model/ops/treeOp.ts"
import { canBecomeObject, canBecomeTask } from "#model/snapshots/convertBlocks.ts"
import { dispatch, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { MenuSeparator, MenuSub, MenuSubContent, MenuSubTrigger } from "#shared/controls/Menu.tsx"
import { zoomWhileWriting } from "../commands/leaveZoom.ts"
import { moveSelectionToPart } from "../commands/partPanes.ts"
import { deleteWithNotice } from "../commands/undoNotice.ts"
import { EmbedDisplayChoices } from "../kinds/embed/EmbedOptionsMenu.tsx"
import { toggleFold } from "../pane/toggleFold.ts"
import { blocksToCopy } from "../selection/selectionClipboard.ts"
import { blockActions } from "../state/blockRegistries.ts"
import { openDiagramEditor } from "../state/diagramTarget.ts"
import { partIcons, partLabel } from "../state/partDrawers.ts"
import type { BlockMenuContext } from "./menuContext.ts"

// Entries that draw more than an item or a submenu

const DiagramMenuSection = ({ context }: BlockMenuSectionProps) => {
  // Leaves out the separator too, so the menu has no stray line while no block actions are
  // registered.
  if (!blockActions) return null
  const { DiagramItems } = blockActions
  const { id, block, view, object } = context
  const { objectId, part } = view
  return (
    <>
      <MenuSeparator />
      <DiagramItems
        props={block.props}
        names={{
          caption: contentDisplayText(block.content, objectTitleOrMissing),
          noteTitle: object?.title ?? "",
          fallback: translate("diagram.name"),
        }}
        onEdit={() => openDiagramEditor({ objectId, part, blockId: id })}
      />
    </>
  )
}

/**
 * Draws the choices itself instead of listing those of the entry. From the entry's choices it
 * takes one fact: if any is disabled, which here can only be "expanded", the embed isn't
 * expandable. The picked display goes through the entry's own `run`, the same path that the native
 * menu takes.
 */
const EmbedMenuSection = ({ entry, context }: BlockMenuSectionProps) => (
  <MenuSub>
    <MenuSubTrigger>
      <entry.icon aria-hidden />
      {entry.label(context)}
    </MenuSubTrigger>
    <MenuSubContent className={entry.width}>
      <EmbedDisplayChoices
        display={embedDisplayOf(context.block.props)}
        isExpandable={!entry.choices?.(context).some(({ disabled }) => disabled)}
        onSelect={display => entry.run(context, display)}
      />
    </MenuSubContent>
  </MenuSub>
)

/** Shows the link in the block in another way, such as text, a card or a player. */
const changeLinkDisplay = async (
  block: Block,
  src: string,
  blockId: string,
  as: LinkDisplay,
  pane: string,
): Promise<void> => {
  // This display has its own function, which gets the block, the link and the pane. The steps
  // below, with the `linkDisplay` operation and the description, are skipped for it.
  if (as === "zevrin") {
    await linkToZevrinEmbed(blockId, src, pane)
    return
  }
  // The operation carries the titles of all objects that the content refers to, keyed by id, so
  // whoever applies it needn't look them up. Content without such references gives an empty
  // record.
  const titles = Object.fromEntries(
    contentRefs(block.content).objects.map(id => [id, objectTitleOrMissing(id)]),
  )
  dispatch({ type: "linkDisplay", id: blockId, as, titles }, undefined, pane)
  // `block` is the one from the menu's context, so this looks at the props from before the
  // dispatch. A title or a thumbnail alone is enough to skip the description; the link is
  // described only if both are missing or empty.
  const isKnown = Boolean(block.props?.title || block.props?.thumbnail)
  if (!isKnown) await describeLinkBlock(blockId, src)
}

/** Attributes that mark the item for styles and tests. */
type Marks = Readonly<Record<`data-${string}`, string>>

/**
 * One line of a submenu. Native shells get `value` joined to the entry's native name, such as
 * `kind:quote`, and send that string back, so a value has to be unique within its entry. It
 * mustn't contain a colon, as the text after a second colon is dropped.
 */
export interface BlockMenuChoice {
  /** Passed to `run`. */
  readonly value: string
  readonly label: string
  readonly icon?: LucideIcon
  readonly hint?: string
  /** Whether this is the present state; undefined if the choice isn't one of a state. */
  readonly checked?: boolean
  /**
   * Also holds when the choice comes back from a native shell, which can't run a disabled value.
   */
  readonly disabled?: boolean
  readonly marks?: Marks
}

/**
 * Describes an entry through functions of the context, so one definition serves every block and
 * both surfaces. Nothing is remembered between calls: the native menu asks `show`, `disabled` and
 * `choices` when it is built and asks them again before it runs an action.
 */
export interface BlockMenuEntry {
  /**
   * The name of the action in the menus of native shells. Entries without one don't appear there.
   */
  readonly native?: string
  /** The shell runs the action itself. */
  readonly nativeSelf?: boolean
  /** The name of an SF Symbol. */
  readonly symbol?: string | ((context: BlockMenuContext) => string)
  readonly label: (context: BlockMenuContext) => string
  readonly icon: LucideIcon
  readonly hint?: () => string
  readonly title?: () => string
  /** A line below the item that says why it is disabled. */
  readonly note?: (context: BlockMenuContext) => string | null
  readonly marks?: Marks
  /** If missing, the entry always appears. */
  readonly show?: (context: BlockMenuContext) => boolean
  readonly disabled?: (context: BlockMenuContext) => boolean
  /**
   * With choices, the native menu draws a submenu, and the entry can't be run there without a
   * value from this list. The list is made anew from each context, so it must come out the same
   * for the same block if a picked value is to be found again.
   */
  readonly choices?: (context: BlockMenuContext) => readonly BlockMenuChoice[]
  /** The class for the width of the submenu. */
  readonly width?: string
  /** Replaces the usual item. */
  readonly Section?: ComponentType<BlockMenuSectionProps>
  readonly destructive?: boolean
  /**
   * Gets the value of the picked choice; the native menu passes an empty string for an entry
   * without choices. Its caller there doesn't wait for the result, so an entry has to deal with
   * its own failures.
   */
  readonly run: (context: BlockMenuContext, value: string) => unknown
}

interface BlockMenuSectionProps {
  readonly entry: BlockMenuEntry
  readonly context: BlockMenuContext
}

/**
 * Returns a function rather than a string because the entries are built once, when the module
 * loads. Translating at that point would fix the language of that moment; this way each call looks
 * the label up again.
 */
const text = (key: MessageKey) => () => translate(key)

/**
 * Puts the caret into the changed line, if the user is neither writing nor has selected anything.
 */
const writeInLine = ({ pane, id, block }: BlockMenuContext): void => {
  // Editing and selection come from the store at this moment, while `block` is from the context.
  // `flushSync` below makes React render the new editing state before the caller goes on, so the
  // line is already open when the change arrives.
  const { editing, selection } = outlineStore.getState()
  if (editing || selection || !maySetCaret() || !holdsCaret(block)) return
  // The action itself may move the caret again afterwards.
  flushSync(() => setEditing({ pane, id, caret: { unscrolled: "end" } }))
}

/**
 * The caret is set before the operation is dispatched, so that the operation has the last word on
 * where it ends up. In the other order, `writeInLine` would put it at the end of the line again.
 */
const edit = (context: BlockMenuContext, op: TreeOp) => {
  writeInLine(context)
  dispatch(op, undefined, context.pane)
}

/**
 * Guards the entries that work on `block` alone, which would otherwise leave the rest of a
 * selection untouched.
 */
const isOne = ({ ids }: BlockMenuContext): boolean => ids.length === 1

/**
 * The note that the block embeds, looked up in the store. The result is undefined for a block of
 * another kind, for an embed without a target, for a target that isn't in the store or is in the
 * trash, and for a database. The entry for the embed's display is hidden in all these cases.
 */
const embeddedNote = ({ block }: BlockMenuContext) => {
  const id = block.kind === "embed" ? embeddedObjectId(block.content) : undefined
  const object = id ? outlineStore.getState().objects.get(id) : undefined
  return object && isLive(object) && object.objectClassId !== classIds.database ? object : undefined
}

/**
 * Whether the pane is zoomed into one of the blocks or into a block below them. They can't be moved
 * or deleted then.
 */
const staysInZoom = ({ view: { scope, tree }, ids }: BlockMenuContext): boolean =>
  scope !== null && ids.every(id => id === scope || isAncestor(tree, id, scope))

/**
 * The order here has no effect on the menu, which follows `blockMenuOrder`, or its own list in
 * native shells. `satisfies` checks each entry against the interface but keeps the exact keys,
 * from which the type of the ids is derived. Native names must differ from each other, since the
 * first match is run.
 */
const entries = {
  zoomIn: {
    native: "zoom",
    symbol: "plus.magnifyingglass",
    label: text("blockMenu.zoomIn"),
    icon: ZoomIn,
    hint: () => shortcutHint("zoomIn"),
    // Uses the pressed block alone, even if the menu was opened for several.
    run: ({ pane, id }) => zoomWhileWriting(pane, id),
  },
  copy: {
    label: text("blockMenu.copy"),
    icon: Copy,
    hint: () => shortcutHint("copy"),
    marks: { "data-block-menu-copy": "" },
    run: ({ view, ids }) => copyBlocks(blocksToCopy(view, ids)),
  },
  copyRef: {
    native: "copyRef",
    nativeSelf: true,
    symbol: "doc.on.doc",
    label: text("blockMenu.copyBlockReference"),
    icon: Parentheses,
    run: ({ id }) => copyBlockReference(id),
  },
  copyLink: {
    native: "copyLink",
    nativeSelf: true,
    symbol: "link",
    label: text("blockMenu.copyBlockLink"),
    icon: Link,
    run: ({ view, id }) => copyNoteWebLink(view.objectId, id),
  },
  copyAppLink: {
    label: text("appLinks.copyBlockAppLink"),
    icon: MonitorSmartphone,
    marks: { "data-block-menu-copy-app-link": "" },
    show: appLinksAvailable,
    run: ({ view, id }) => copyNoteAppLink(view.objectId, id),
  },
  diagram: {
    label: text("diagram.name"),
    icon: RefreshCw,
    show: context => isOne(context) && context.block.kind === "diagram",
    Section: DiagramMenuSection,
    // The type demands a `run`, but the items in the section have handlers of their own. Without a
    // native name, the entry can't be reached from a shell either.
    run: () => {},
  },
  convertToObject: {
    native: "convert",
    symbol: "cube",
    label: text("convert.title"),
    icon: Box,
    title: text("convert.supported"),
    note: context =>
      isOne(context) && canBecomeObject(context.block) ? null : translate("convert.supported"),
    // Read at each call and not once at load, because the imported binding shows its present
    // value. The entry therefore appears as soon as the actions are registered.
    show: () => blockActions !== null,
    // All three conditions matter: the action takes a single block, that block has to be
    // convertible, and the note has to exist outside the trash.
    disabled: context => !isOne(context) || !canBecomeObject(context.block) || !context.object,
    run: context => {
      writeInLine(context)
      blockActions?.convertToObject(context.view.objectId, context.id, context.pane)
    },
  },
  convertToTask: {
    native: "task",
    symbol: "checkmark.square",
    label: ({ blocks }) => {
      // Counts the blocks that can become tasks, not those selected. With five blocks of which
      // three qualify, the label speaks of 3; with one or none it is the singular form.
      const { length: count } = blocks.filter(canBecomeTask)
      return count > 1 ? translate("tasks.convertMany", { count }) : translate("tasks.convert")
    },
    icon: SquareCheck,
    marks: { "data-convert-task": "" },
    show: () => blockActions !== null,
    // One suitable block is enough, so a mixed selection stays enabled. The action then gets all
    // ids, not just those that qualify.
    disabled: ({ blocks, object }) => !object || !blocks.some(canBecomeTask),
    run: context => {
      writeInLine(context)
      blockActions?.convertToTask(context.view.objectId, context.ids, context.pane)
    },
  },
  saveBlockTemplate: {
    native: "template",
    symbol: "square.grid.2x2",
    label: text("saveBlockTemplate.menu"),
    icon: SquareDashed,
    marks: { "data-save-block-template": "" },
    show: () => blockActions !== null,
    run: ({ pane, ids }) => blockActions?.saveBlockTemplate(pane, ids),
  },
  displayAs: {
    native: "display",
    symbol: "arrow.triangle.2.circlepath",
    label: text("blockMenu.displayAs"),
    icon: RefreshCw,
    // A block counts as a link here if a source can be read from it. `choices` and `run` read the
    // source again, as they get nothing from this test but its result.
    show: context => isOne(context) && linkBlockSource(context.block) !== null,
    choices: ({ block }) => {
      const source = linkBlockSource(block)
      return linkDisplayOptions(source?.src ?? "").map(display => {
        // The present display is ticked and disabled at once. Picking it would change nothing, and
        // the native menu refuses it for the same reason.
        const isCurrent = display === source?.current
        return {
          value: display,
          label: translate(`mediaBlock.${display}`),
          icon: linkDisplayIcons[display],
          checked: isCurrent,
          disabled: isCurrent,
        }
      })
    },
    width: "w-44",
    run: async ({ block, id, pane }, display) => {
      // Nothing happens if the block has no link. The cast below relies on `display` being one of
      // the values that `choices` offers.
      const src = linkBlockSource(block)?.src
      if (src) await changeLinkDisplay(block, src, id, display as LinkDisplay, pane)
    },
  },
  embedDisplay: {
    native: "embed",
    symbol: "arrow.triangle.2.circlepath",
    label: text("blockMenu.displayAs"),
    icon: RefreshCw,
    show: context => isOne(context) && embeddedNote(context) !== undefined,
    // Both surfaces use this list in different ways: the section reads just the `disabled` flags,
    // while a native shell shows the labels and ticks as well. "card" has no flag, so it can be
    // picked at any time.
    choices: context => {
      const now = embedDisplayOf(context.block.props)
      const { pane, view } = context
      const isExpandable = canExpandEmbed(pane, view.objectId, embeddedNote(context)?.id)
      return [
        { value: "card", label: translate("embed.card"), checked: now === "card" },
        {
          value: "expanded",
          label: translate("embed.expanded"),
          checked: now === "expanded",
          disabled: !isExpandable,
        },
      ]
    },
    width: "w-48",
    Section: EmbedMenuSection,
    run: (context, display) =>
      edit(context, {
        type: "setEmbedDisplay",
        id: context.id,
        display: display as EmbedDisplay,
      }),
  },
  blockStyle: {
    native: "kind",
    symbol: "paragraphsign",
    label: text("blockMenu.blockStyle"),
    icon: Pilcrow,
    // Disabled only if no block can take a style. A line that shows a task together with a plain
    // line leaves it enabled; the task line alone doesn't.
    disabled: ({ blocks }) => blocks.every(isUnit),
    // Plain text has no kind, so its value is the empty string, and a shell sends `kind:` for it.
    // Ticks are added for native shells only; there a missing kind is turned into null first, or
    // it wouldn't equal the null of the plain style.
    choices: ({ surface, block }) =>
      blockStyles.map(style => ({
        value: style.kind ?? "",
        label: blockStyleLabel(style),
        hint: blockStyleHint(style, "menu"),
        ...(surface === "native" && { checked: (block.kind ?? null) === style.kind }),
      })),
    width: "w-52",
    // Anything that isn't a known kind, including the empty string of plain text, becomes null and
    // thus removes the style. A misspelt value from a shell doesn't get this far, since it isn't
    // among the choices.
    run: (context, kind) =>
      edit(context, setKindAction(context.view.tree, context.ids, isKnownKind(kind) ? kind : null)),
  },
  moveToPart: {
    native: "part",
    symbol: "arrow.left.arrow.right",
    label: text("blockMenu.moveToPart"),
    icon: ArrowLeftRight,
    marks: { "data-move-to-part": "" },
    // `object` is undefined for a note in the trash, which hides the entry, as does a class
    // without parts.
    show: ({ object }) => object !== undefined && hasParts(object.objectClassId),
    disabled: staysInZoom,
    // Leaves out the part that the pane shows, since the blocks are there already.
    choices: ({ view }) =>
      objectParts
        .filter(part => part !== view.part)
        .map(part => ({
          value: part,
          label: partLabel(part),
          icon: partIcons[part],
          marks: { "data-move-part": part },
        })),
    width: "w-44",
    run: (context, value) => {
      // Finding the value in the list gives it the type of a part without a cast. For an unknown
      // value nothing is moved.
      const part = objectParts.find(each => each === value)
      writeInLine(context)
      if (part) void moveSelectionToPart(context.pane, context.ids, part)
    },
  },
  fold: {
    native: "fold",
    // Symbol and label name what the action will do, not the present state: a collapsed block gets
    // "expand", an open one "collapse".
    symbol: ({ block }) => (block.collapsed ? "chevron.down" : "chevron.up"),
    label: ({ block }) => translate(block.collapsed ? "blockMenu.expand" : "blockMenu.collapse"),
    icon: ChevronsUpDown,
    hint: () => shortcutHint("toggleFold"),
    // The block that the pane is zoomed into is always open.
    show: ({ view, id, block }) =>
      id !== view.scope && !kindHolds(block.kind, "blocks") && childrenOf(view.tree, id).length > 0,
    run: ({ id, pane }) => toggleFold(id, pane),
  },
  delete: {
    native: "delete",
    symbol: "trash",
    // With three blocks the label is the word for deleting, a space and the translated phrase for
    // 3 blocks; a single block gets the word alone.
    label: ({ ids }) =>
      ids.length > 1
        ? `${translate("blockMenu.delete")} ${translate("messages.blocks", { count: ids.length })}`
        : translate("blockMenu.delete"),
    icon: Trash2,
    destructive: true,
    run: ({ pane, ids }) => deleteWithNotice({ type: "delete", ids }, pane),
  },
} satisfies Readonly<Record<string, BlockMenuEntry>>

/**
 * Derived from the keys, so a new entry becomes a valid id by itself, and an order that names a
 * removed entry no longer compiles.
 */
export type BlockMenuEntryId = keyof typeof entries

/**
 * The wider return type lets callers read optional fields such as `show` or `choices` on any
 * entry, including those that don't define them.
 */
export const blockMenuEntry = (id: BlockMenuEntryId): BlockMenuEntry => entries[id]

/** The order of the entries, in groups with a line between them. */
export const blockMenuOrder: readonly (readonly BlockMenuEntryId[])[] = [
  ["zoomIn", "copy", "copyRef", "copyLink", "copyAppLink", "diagram"],
  [
    "convertToObject",
    "convertToTask",
    "saveBlockTemplate",
    "displayAs",
    "embedDisplay",
    "blockStyle",
    "moveToPart",
    "fold",
  ],
  ["delete"],
]
