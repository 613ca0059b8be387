/** The page of a tag: how it is used, the tags below it, and all notes that have it. */

import { ChevronRight, Plus } from "lucide-react"
import { type ReactNode, useMemo, useState } from "react"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { createTitled } from "#data/objects/byTitle.ts"
import { usePref } from "#data/prefs/preference.ts"
import { createMenuClasses } from "#editor/menus/newTitleClasses.ts"
import { relativeDateLabel } from "#model/dates/dayLabels.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import { TagChip } from "#objects/links/Tags.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { Menu, MenuContent, MenuTrigger } from "#shared/controls/Menu.tsx"
import { Switch } from "#shared/controls/Switch.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { ClassMenuItems, createInSeries, NewTitleField } from "../controls/NewTitleField.tsx"
import { NotesDatabase } from "../database/NotesDatabase.tsx"
import { useShownView } from "../views/shownViews.ts"
import { useViewQuery } from "../views/useDatabaseView.ts"
import { setListedTag, setTagWall, tagWallPref } from "./tagStats.ts"
import { sameNameNote, tagSubtree, tagUsageSummary, useTagUsage } from "./tagUsage.ts"

/**
 * The row limit handed to the list's preview. Whether the tag is in the `expanded` preference is
 * passed beside it.
 */
const previewRows = 10

/**
 * All notes that the list can show, for counting them. Tagged objects that aren't
 * listed among notes don't count.
 */
const allListed = { layout: "list", sorts: [], group: "none" } as const
/**
 * Kept outside the component, so that each render hands `useViewQuery` the same array and the same
 * map. Written as literals in the call, they would be new objects on each render.
 */
const noFilters: readonly [] = []
const noContext = { linking: new Map() }

interface TaggedNewNoteButtonProps {
  /**
   * The only tag that new notes receive, even while the list also shows notes of the tags below
   * it.
   */
  readonly tagId: string
  /** The class of the notes that are being made. Null while the field is closed. */
  readonly classId: string | null
  /**
   * Called with a class to open the field, and with null to close it.
   */
  readonly onClassId: (classId: string | null) => void
}

/**
 * Shows a menu of classes first and a title field once a class is chosen. It keeps no state: the
 * section owns the chosen class, since it may place this control in the header or among the
 * actions of the list, and needs to know whether the field is open to decide which.
 */
const TaggedNewNoteButton = ({ tagId, classId, onClassId }: TaggedNewNoteButtonProps) => {
  if (classId) {
    // Each title that is entered makes a note of the chosen class with the tag already set, so the
    // note belongs to this page whether or not lower tags are included. Leaving the field reports
    // null, which brings the menu back.
    return (
      <NewTitleField
        label={translate("objectsPage.newObjectTitle")}
        placeholder={translate("objectsPage.newValueTitlePressEnterToCreate", {
          v0: classLabel(classId),
        })}
        onCreate={createInSeries(title => createTitled(title, classId, { tags: [tagId] }))}
        onLeave={() => onClassId(null)}
      />
    )
  }
  // A set keeps the first occurrence of a value, so concept and idea lead the menu and aren't
  // offered twice if the general list has them too.
  const classes = [
    ...new Set([classIds.concept, classIds.idea, ...createMenuClasses("", customClassIds())]),
  ]
  return (
    <Menu>
      <MenuTrigger asChild>
        <Button size="sm" data-wall-new="" title={translate("tagWall.newNoteHint")}>
          <Plus aria-hidden className="size-3.5" />
          {translate("tagWall.newNote")}
        </Button>
      </MenuTrigger>
      <MenuContent align="end">
        <ClassMenuItems classIds={classes} onChoose={onClassId} />
      </MenuContent>
    </Menu>
  )
}

const Strong = ({ children }: { readonly children: ReactNode }) => (
  <b className="font-medium text-foreground">{children}</b>
)

interface TaggedObjectsSectionProps {
  readonly tagId: string
  /** The pane of the page. */
  readonly host?: string
}

/**
 * Derives everything from the tag's id, the outline store and the user's preferences. The set of
 * tags is settled first, then the notes are counted, and that count decides whether a list appears
 * at all and where the button for new notes stands.
 */
export const TaggedObjectsSection = ({ tagId, host = "main" }: TaggedObjectsSectionProps) => {
  const language = useLanguage()
  // Until the uses in texts have been loaded, `usage` is empty. Notes that are tagged as a whole
  // come from `objects` and count already, so the numbers may still grow after the first render.
  const { objects, usage, hierarchy } = useTagUsage()
  const { collapsed, expanded, withChildren } = usePref(tagWallPref)
  const shownView = useShownView(host, tagId)
  const [newClassId, setNewClassId] = useState<string | null>(null)
  /**
   * Whether the field stands above the list. It stays there, even when the
   * first new note brings the list.
   */
  const [isNewAbove, setNewAbove] = useState(true)
  // Direct children only. A tag with none has no entry in the map, and the page then leaves out
  // both the row of lower tags and the switch.
  const children = hierarchy.children.get(tagId) ?? []
  // With children, the list starts with the tag itself and goes on with all levels below it. The
  // memo also keeps the array identical between renders, which the memo of the summary below
  // depends on.
  const tags = useMemo(
    () => (withChildren ? tagSubtree(hierarchy, tagId) : [tagId]),
    [hierarchy, tagId, withChildren],
  )
  // The count and the database get the same scope, so the number in the heading and the list refer
  // to the same tags.
  const scope = { classId: null, tag: tagId, tags }
  // Asks without filters and grouping, so what the user has set in the shown view doesn't change
  // the count. It runs for folded lists as well, because the heading needs the number either way.
  const { groups } = useViewQuery(scope, noFilters, allListed, noContext)
  const listed = groups.reduce((sum, group) => sum + group.objects.length, 0)
  // `inlineBlocks` adds up blocks per tag: a block that contains both this tag and one below it
  // adds 2 while children are included.
  const { inlineBlocks, lastUsed } = useMemo(
    () => tagUsageSummary(usage, tags, objects),
    [usage, tags, objects],
  )
  const title = objects.get(tagId)?.title ?? ""
  // Never the tag itself, since tags are left out of the search. Among several notes, the one
  // changed last wins.
  const namesake = useMemo(() => sameNameNote(objects, title), [objects, title])
  // The preference stores the folded tags, so a tag that was never touched is open. The toggle
  // passes the present `isShown` as the new membership: an open list joins `collapsed`, a folded
  // one leaves it.
  const isShown = !collapsed.includes(tagId)
  const heading = translate("tagWall.notes")
  // Without notes there is no database to hold the button, so it has to be in the header. Say the
  // field opens at 0 notes: `isNewAbove` is true, and when the first note makes `listed` 1, the
  // open field stays where it is. Moving it would mount a new field in the middle of a series.
  // Once it closes, the button goes to the list, and opening it there sets `isNewAbove` to false.
  const isFieldAbove = listed === 0 || (isNewAbove && newClassId !== null)
  // One element for two possible places, of which at most one is rendered. While the notes are
  // folded and the field isn't above, neither place shows it.
  const newNoteButton = (
    <TaggedNewNoteButton
      tagId={tagId}
      classId={newClassId}
      onClassId={classId => {
        setNewClassId(classId)
        // Records the place at the moment of the click. On closing, the value has no effect,
        // because a null class already decides the place.
        setNewAbove(listed === 0)
      }}
    />
  )
  // Numbers are compared with 0 before they guard an element, since React would print a bare 0 but
  // prints nothing for false. The counts on the chips cover the whole subtree of each child,
  // whatever the switch says, and a note with tags from two children counts in both chips.
  return (
    <section data-tagged="" className="my-5 grid grid-cols-1 gap-3.5 text-sm">
      {(inlineBlocks > 0 || lastUsed > 0 || namesake) && (
        <p
          data-tag-stats=""
          className="flex flex-wrap items-center gap-x-4 gap-y-1 text-muted-foreground"
        >
          {inlineBlocks > 0 && (
            <span>
              {translate("tagWall.statInline")} <Strong>{inlineBlocks}</Strong>{" "}
              {translate("tagWall.statPlaces", { count: inlineBlocks })}
            </span>
          )}
          {lastUsed > 0 && (
            <span>
              {translate("tagWall.statRecent")}{" "}
              <Strong>{relativeDateLabel(lastUsed, Date.now(), language)}</Strong>
            </span>
          )}
          {namesake && (
            <span data-same-name-note="" className="flex min-w-0 items-center gap-1.5">
              {translate("tagWall.sameName")}
              <ObjectIcon object={namesake} />
              <ObjectLink
                objectId={namesake.id}
                title={namesake.title}
                className="max-w-60 truncate text-foreground underline-offset-4 hover:underline"
              >
                {namesake.title}
              </ObjectLink>
            </span>
          )}
        </p>
      )}
      {children.length > 0 && (
        <div
          data-subtags=""
          className="flex flex-wrap items-center gap-x-2.5 gap-y-1 touch:gap-y-2"
        >
          <span className="me-1 text-muted-foreground">{translate("tagWall.children")}</span>
          {children.map(id => (
            <TagChip
              key={id}
              id={id}
              objectIcon
              leafOnly
              count={tagUsageSummary(usage, tagSubtree(hierarchy, id), objects).notes}
            />
          ))}
        </div>
      )}
      <div data-tagged-database="">
        <header className="flex min-h-8 flex-wrap items-center gap-2">
          {listed > 0 ? (
            <button
              type="button"
              data-wall-toggle=""
              aria-pressed={isShown}
              title={translate(isShown ? "tagWall.collapse" : "tagWall.expand")}
              onClick={() => setListedTag("collapsed", tagId, isShown)}
              className="-ms-1.5 flex h-8 items-center gap-1.5 rounded-md px-1.5 font-medium transition-colors hover:bg-accent"
            >
              <ChevronRight
                aria-hidden
                className={classNames("size-3.5 transition-transform", isShown && "rotate-90")}
              />
              {heading}{" "}
              <span data-tagged-count="" className="font-normal text-muted-foreground tabular-nums">
                {formatNumber(listed)}
              </span>
            </button>
          ) : (
            <>
              <span className="font-medium">{heading}</span>
              <span data-wall-empty="" className="text-muted-foreground">
                0
              </span>
            </>
          )}
          {isFieldAbove && newNoteButton}
          {children.length > 0 && (
            // biome-ignore lint/a11y/noLabelWithoutControl: The switch is a button that it labels.
            <label
              data-with-children=""
              className="ms-auto flex items-center gap-2 text-compact text-muted-foreground"
            >
              {translate("tagWall.withChildren")}
              <Switch
                aria-label={translate("tagWall.withChildren")}
                checked={withChildren}
                onCheckedChange={isOn => setTagWall({ withChildren: isOn })}
              />
            </label>
          )}
        </header>
        {listed > 0 && isShown && (
          <NotesDatabase
            scope={scope}
            {...shownView}
            actions={isFieldAbove ? null : newNoteButton}
            preview={{
              limit: previewRows,
              expanded: expanded.includes(tagId),
              // Goes to the preference instead of local state, so the choice is still there when
              // the page is opened again.
              onExpanded: isExpanded => setListedTag("expanded", tagId, isExpanded),
            }}
          />
        )}
      </div>
    </section>
  )
}
