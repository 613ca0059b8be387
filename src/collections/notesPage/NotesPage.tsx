/** All notes, or those of a class or a tag. The page's address says which. */
import { Text as Lines, Plus, Settings2 } from "lucide-react"
import { type ComponentProps, type ReactNode, useState } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { openSettingsDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { lazyComponent } from "#core/navigation/dialogs/lazyComponents.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { navigateToHref, navigateToObject, useRouteSearch } from "#core/navigation/routes/router.ts"
import { type NotesSearch, searchQuery } from "#core/navigation/routes/routes.ts"
import { useStoredClasses } from "#data/objects/definitionStores.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds, datedKeys } from "#model/objects/builtinClasses.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { hasNotes } from "#model/objects/classRegistry.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { refuseTaken } from "#objects/fields/takenTitle.ts"
import { openOrCreateTitled } from "#objects/page/openAndWrite.ts"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuTrigger } from "#shared/controls/Menu.tsx"
import { LoadingView } from "#shared/controls/Placeholders.tsx"
import { markControl } from "#shared/lib/domAttributes.ts"
import { ClassMenuItems, NewTitleField } from "../controls/NewTitleField.tsx"
import { CreateDatabaseDialog } from "../database/CreateDatabaseDialog.tsx"
import { NotesDatabase } from "../database/NotesDatabase.tsx"
import { createdClasses } from "../database/viewCommands.ts"

const TagOverview = lazyComponent(
  async () => (await import("../tags/TagOverview.tsx")).TagOverview,
  <LoadingView className="" />,
)
const TagTidyPage = lazyComponent(
  async () => (await import("../tags/TagTidyPage.tsx")).TagTidyPage,
  <LoadingView className="" />,
)

interface HeaderProps {
  readonly icon: ReactNode
  readonly title: ReactNode
  readonly count: number
  readonly children?: ReactNode
}

const Header = ({ icon, title, count, children }: HeaderProps) => {
  // While the store is loading, the number and its data attribute are both left out, so a count
  // from an unfinished load isn't taken for the total.
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  return (
    <header className="mb-4 flex items-center gap-2.5 [&>.lucide]:size-6">
      {icon}
      <h1 className="min-w-0 truncate page-title">{title}</h1>
      {!isLoading && (
        <span data-object-count={count} className="text-sm text-muted-foreground tabular-nums">
          {formatNumber(count)}
        </span>
      )}
      {children}
    </header>
  )
}

const CreateDatabaseButton = () => {
  // The dialog is mounted only while this is true, so closing it discards its state and each
  // opening starts afresh.
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <Button size="sm" onClick={() => setOpen(true)}>
        <Plus aria-hidden className="size-3.5" />
        {translate("database.create")}
      </Button>
      {isOpen && (
        <CreateDatabaseDialog
          onlyCreate
          onClose={() => setOpen(false)}
          onChoose={id => navigateToObject(id)}
        />
      )}
    </>
  )
}

/**
 * Goes on the button or the menu items that choose a class, but not on the button that merely
 * opens the menu.
 */
const newNoteMark = markControl("new_note", "page")

/** Makes a note of the list's class. Without one, the user chooses the class. */
const NewObject = ({ classId }: { readonly classId: string | null }) => {
  // The class of the note being named. Null shows the button or the menu, and a class id shows the
  // title field in its place.
  const [chosen, setChosen] = useState<string | null>(null)
  // Clears the choice first, so the title field gives way without waiting for the note to open.
  // The parameter hides the prop of the same name, since the class may come from the menu while
  // the prop is null.
  const create = (title: string, classId: string) => {
    setChosen(null)
    void openOrCreateTitled(title, classId)
  }
  // This must come before the check of `classId`. The button of a class list also sets `chosen`,
  // and with the order reversed the press would draw the same button again and never the field.
  if (chosen) {
    return (
      <NewTitleField
        label={translate("objectsPage.newObjectTitle")}
        placeholder={translate("objectsPage.newValueTitlePressEnterToCreate", {
          v0: classLabel(chosen),
        })}
        onCreate={(title, field) => {
          // Leaves before the field is emptied and before `chosen` is cleared, so a refused title
          // stays there to be edited.
          if (refuseTaken(field)) return
          field.value = ""
          create(title, chosen)
        }}
        onLeave={() => setChosen(null)}
      />
    )
  }
  if (classId) {
    return (
      <Button size="sm" onClick={() => setChosen(classId)} {...newNoteMark}>
        <Plus aria-hidden className="size-3.5" />
        {translate("objects.create", { type: classLabel(classId) })}
      </Button>
    )
  }
  return (
    <Menu>
      <MenuTrigger asChild>
        <Button size="sm">
          <Plus aria-hidden className="size-3.5" />
          {translate("objectsPage.create")}
        </Button>
      </MenuTrigger>
      <MenuContent align="end">
        <ClassMenuItems classIds={createdClasses()} onChoose={setChosen} {...newNoteMark} />
      </MenuContent>
    </Menu>
  )
}

/**
 * Chooses the view from the address: a tag comes first, then the class of tags with its own two
 * pages, then the database of one class or of all notes. All hooks stand above the first return,
 * because React needs the same ones in the same order at each drawing.
 */
export const NotesPage = () => {
  useLanguage()
  useStoredClasses()
  const search = useRouteSearch<NotesSearch>()
  // Without a `type` the list covers all classes, which is what null stands for further down.
  const { tag, type = null, v, q = "", tidy } = search
  // Without a tag this looks up an empty id. If no title is found, the header of a tag's list
  // shows the text for a missing tag instead of a link.
  const tagTitle = useOutlineStore(({ objects }) => objects.get(tag ?? "")?.title)
  // Lays the change over the present search, so the other parts stay. With tag "a" and view "1", a
  // change of q to "x" gives tag "a", view "1" and q "x". A key set to undefined overrides the
  // present value.
  const go = (change: Partial<Record<keyof NotesSearch, string | undefined>>, replace = false) =>
    navigateToHref(`/notes${searchQuery({ ...search, ...change })}`, replace)
  // Both lists below spread these props. `scope` is taken out of the type because each list adds
  // its own.
  const shared: Omit<ComponentProps<typeof NotesDatabase>, "scope"> = {
    viewId: v,
    onViewId: id => go({ v: id }),
    q,
    // An emptied field becomes undefined rather than an empty text. The address is replaced here,
    // unlike for a change of view, since the text can change with each key press.
    onQ: text => go({ q: text || undefined }, true),
  }
  // A tag wins even if the address also names a class. The key makes React mount a new list for
  // another tag, so local state isn't carried from one tag to the next.
  if (tag) {
    return (
      <div data-objects-page="">
        <NotesDatabase
          key={tag}
          {...shared}
          scope={{ classId: null, tag }}
          header={count => (
            <Header
              icon={<ClassIcon classId={classIds.tag} className={classIconColor(classIds.tag)} />}
              title={
                tagTitle ? (
                  <ObjectLink objectId={tag}>{tagTitle}</ObjectLink>
                ) : (
                  translate("tags.tagNotFound")
                )
              }
              count={count}
            />
          )}
        />
      </div>
    )
  }
  // These two pages get none of the shared props, so the view and the search text in the address
  // aren't handed to them.
  if (type === classIds.tag) return tidy ? <TagTidyPage /> : <TagOverview />
  const actions = () => {
    if (type === classIds.database) return <CreateDatabaseButton />
    // A null `type` must reach `NewObject`, which then offers the menu of classes. Only a class in
    // `datedKeys` gets no button at all.
    return type && datedKeys.has(type) ? null : <NewObject classId={type} />
  }
  // Keyed by class for the same reason as the list of a tag. The settings button needs a class
  // that `hasNotes` accepts, so the list of all notes doesn't have it.
  return (
    <div data-objects-page="">
      <NotesDatabase
        key={type}
        {...shared}
        scope={{ classId: type, tag: null }}
        actions={actions()}
        header={count => (
          <Header
            icon={
              type ? (
                <ClassIcon classId={type} className={classIconColor(type)} />
              ) : (
                <Lines aria-hidden />
              )
            }
            title={type ? classLabel(type) : translate("appSidebar.allObjects")}
            count={count}
          >
            {type && hasNotes(type) && (
              <IconButton
                label={translate("objectTypes.typeSettings")}
                onClick={() => openSettingsDialog("types", type)}
              >
                <Settings2 aria-hidden />
              </IconButton>
            )}
          </Header>
        )}
      />
    </div>
  )
}
