import { accessTexts } from "./texts/access.ts"
import { aiSettingsTexts } from "./texts/aiSettings.ts"
import { appLinksTexts } from "./texts/appLinks.ts"
import { appSidebarTexts } from "./texts/appSidebar.ts"
import { assetUploadTexts } from "./texts/assetUpload.ts"
import { backlinksTexts } from "./texts/backlinks.ts"
import { batchTrashTexts } from "./texts/batchTrash.ts"
import { blockMenuTexts } from "./texts/blockMenu.ts"
import { blockRowTexts } from "./texts/blockRow.ts"
import { blockSelectionTexts } from "./texts/blockSelection.ts"
import { brandTexts } from "./texts/brand.ts"
import { bulkEditTexts } from "./texts/bulkEdit.ts"
import { calloutTexts } from "./texts/callout.ts"
import { changelogTexts } from "./texts/changelog.ts"
import { clientVersionTexts } from "./texts/clientVersion.ts"
import { cloudTexts } from "./texts/cloud.ts"
import { codeBlockTexts } from "./texts/codeBlock.ts"
import { codeLanguagesTexts } from "./texts/codeLanguages.ts"
import { commonTexts } from "./texts/common.ts"
import { componentsTexts } from "./texts/components.ts"
import { convertTexts } from "./texts/convert.ts"
import { crashTexts } from "./texts/crash.ts"
import { databaseTexts } from "./texts/database.ts"
import { dataMenuTexts } from "./texts/dataMenu.ts"
import { datesTexts } from "./texts/dates.ts"
import { desktopAppTexts } from "./texts/desktopApp.ts"
import { diagramTexts } from "./texts/diagram.ts"
import { embedTexts } from "./texts/embed.ts"
import { errorsTexts } from "./texts/errors.ts"
import { exportTexts } from "./texts/export.ts"
import { exportsTexts } from "./texts/exports.ts"
import { fileLinksTexts } from "./texts/fileLinks.ts"
import { firstSyncTexts } from "./texts/firstSync.ts"
import { followLinkTexts } from "./texts/followLink.ts"
import { formatToolbarTexts } from "./texts/formatToolbar.ts"
import { graphFlyTexts } from "./texts/graphFly.ts"
import { graphToolsTexts } from "./texts/graphTools.ts"
import { graphViewTexts } from "./texts/graphView.ts"
import { guidesTexts } from "./texts/guides.ts"
import { healthCheckTexts } from "./texts/healthCheck.ts"
import { historyTexts } from "./texts/history.ts"
import { iconCoverTexts } from "./texts/iconCover.ts"
import { importsTexts } from "./texts/imports.ts"
import { inlineCodeTexts } from "./texts/inlineCode.ts"
import { iterationTexts } from "./texts/iteration.ts"
import { journalTexts } from "./texts/journal.ts"
import { labelsTexts } from "./texts/labels.ts"
import { languageTexts } from "./texts/language.ts"
import { linkHoverTexts } from "./texts/linkHover.ts"
import { linkMenuTexts } from "./texts/linkMenu.ts"
import { loadableTexts } from "./texts/loadable.ts"
import { mediaBlockTexts } from "./texts/mediaBlock.ts"
import { mediaDialogsTexts } from "./texts/mediaDialogs.ts"
import { memoryNoteTexts } from "./texts/memoryNote.ts"
import { mergeTexts } from "./texts/merge.ts"
import { mergeCandidateTexts } from "./texts/mergeCandidate.ts"
import { messagesTexts } from "./texts/messages.ts"
import { nameConflictsTexts } from "./texts/nameConflicts.ts"
import { newPageTexts } from "./texts/newPage.ts"
import { noteFindTexts } from "./texts/noteFind.ts"
import { noteLayoutTexts } from "./texts/noteLayout.ts"
import { notesDbTexts } from "./texts/notesDb.ts"
import { noticesTexts } from "./texts/notices.ts"
import { objectHeaderTexts } from "./texts/objectHeader.ts"
import { objectLinkTexts } from "./texts/objectLink.ts"
import { objectsTexts } from "./texts/objects.ts"
import { objectsPageTexts } from "./texts/objectsPage.ts"
import { objectTableTexts } from "./texts/objectTable.ts"
import { objectTypesTexts } from "./texts/objectTypes.ts"
import { offlineTexts } from "./texts/offline.ts"
import { offlineLimitsTexts } from "./texts/offlineLimits.ts"
import { openDbFailedTexts } from "./texts/openDbFailed.ts"
import { partsTexts } from "./texts/parts.ts"
import { partTabsTexts } from "./texts/partTabs.ts"
import { pendingTexts } from "./texts/pending.ts"
import { pickerTexts } from "./texts/picker.ts"
import { printTexts } from "./texts/print.ts"
import { propertyListTexts } from "./texts/propertyList.ts"
import { queryTexts } from "./texts/query.ts"
import { ratingTexts } from "./texts/rating.ts"
import { readingFontTexts } from "./texts/readingFont.ts"
import { readingModeTexts } from "./texts/readingMode.ts"
import { recentTexts } from "./texts/recent.ts"
import { refsTexts } from "./texts/refs.ts"
import { registryTexts } from "./texts/registry.ts"
import { relatedTexts } from "./texts/related.ts"
import { rightPanelTexts } from "./texts/rightPanel.ts"
import { saveBlockTemplateTexts } from "./texts/saveBlockTemplate.ts"
import { schemaTexts } from "./texts/schema.ts"
import { searchDialogTexts } from "./texts/searchDialog.ts"
import { searchPageTexts } from "./texts/searchPage.ts"
import { sessionGuardTexts } from "./texts/sessionGuard.ts"
import { settingsTexts } from "./texts/settings.ts"
import { shellCreateTexts } from "./texts/shellCreate.ts"
import { shortcutsPageTexts } from "./texts/shortcutsPage.ts"
import { sidebarUserTexts } from "./texts/sidebarUser.ts"
import { sigmaCanvasTexts } from "./texts/sigmaCanvas.ts"
import { singleKeysTexts } from "./texts/singleKeys.ts"
import { slashTexts } from "./texts/slash.ts"
import { subscriptionTexts } from "./texts/subscription.ts"
import { suggestPopupTexts } from "./texts/suggestPopup.ts"
import { syncStatusTexts } from "./texts/syncStatus.ts"
import { tableBlockTexts } from "./texts/tableBlock.ts"
import { tableOfContentsTexts } from "./texts/tableOfContents.ts"
import { tabsBlockTexts } from "./texts/tabsBlock.ts"
import { tagListTexts } from "./texts/tagList.ts"
import { tagsTexts } from "./texts/tags.ts"
import { tagTidyTexts } from "./texts/tagTidy.ts"
import { tagWallTexts } from "./texts/tagWall.ts"
import { tasksTexts } from "./texts/tasks.ts"
import { templateBannerTexts } from "./texts/templateBanner.ts"
import { templateInsertTexts } from "./texts/templateInsert.ts"
import { templateKindsTexts } from "./texts/templateKinds.ts"
import { templatesTexts } from "./texts/templates.ts"
import { templatesPageTexts } from "./texts/templatesPage.ts"
import { themeMenuTexts } from "./texts/themeMenu.ts"
import { tidyHeadingsTexts } from "./texts/tidyHeadings.ts"
import { titlePathTexts } from "./texts/titlePath.ts"
import { topBarTexts } from "./texts/topBar.ts"
import { trashBannerTexts } from "./texts/trashBanner.ts"
import { trashPageTexts } from "./texts/trashPage.ts"
import { treeTexts } from "./texts/tree.ts"
import { treeViewTexts } from "./texts/treeView.ts"
import { wenguTexts } from "./texts/wengu.ts"
import { wikiEditTexts } from "./texts/wikiEdit.ts"
import { wordCountTexts } from "./texts/wordCount.ts"
import { workspaceTabsTexts } from "./texts/workspaceTabs.ts"
import { zevrinTexts } from "./texts/zevrin.ts"
import { zoomBarTexts } from "./texts/zoomBar.ts"
import { zoomDialogTexts } from "./texts/zoomDialog.ts"

/** Every text of the application by its key. */
export const messages = {
  ...accessTexts,
  ...aiSettingsTexts,
  ...appLinksTexts,
  ...appSidebarTexts,
  ...assetUploadTexts,
  ...backlinksTexts,
  ...batchTrashTexts,
  ...blockMenuTexts,
  ...blockRowTexts,
  ...blockSelectionTexts,
  ...brandTexts,
  ...bulkEditTexts,
  ...calloutTexts,
  ...changelogTexts,
  ...clientVersionTexts,
  ...cloudTexts,
  ...codeBlockTexts,
  ...codeLanguagesTexts,
  ...commonTexts,
  ...componentsTexts,
  ...convertTexts,
  ...crashTexts,
  ...databaseTexts,
  ...dataMenuTexts,
  ...datesTexts,
  ...desktopAppTexts,
  ...diagramTexts,
  ...embedTexts,
  ...errorsTexts,
  ...exportTexts,
  ...exportsTexts,
  ...fileLinksTexts,
  ...firstSyncTexts,
  ...followLinkTexts,
  ...formatToolbarTexts,
  ...graphFlyTexts,
  ...graphToolsTexts,
  ...graphViewTexts,
  ...guidesTexts,
  ...healthCheckTexts,
  ...historyTexts,
  ...iconCoverTexts,
  ...importsTexts,
  ...inlineCodeTexts,
  ...iterationTexts,
  ...journalTexts,
  ...labelsTexts,
  ...languageTexts,
  ...linkHoverTexts,
  ...linkMenuTexts,
  ...loadableTexts,
  ...mediaBlockTexts,
  ...mediaDialogsTexts,
  ...memoryNoteTexts,
  ...mergeTexts,
  ...mergeCandidateTexts,
  ...messagesTexts,
  ...nameConflictsTexts,
  ...newPageTexts,
  ...noteFindTexts,
  ...noteLayoutTexts,
  ...notesDbTexts,
  ...noticesTexts,
  ...objectHeaderTexts,
  ...objectLinkTexts,
  ...objectTableTexts,
  ...objectTypesTexts,
  ...objectsTexts,
  ...objectsPageTexts,
  ...offlineTexts,
  ...offlineLimitsTexts,
  ...openDbFailedTexts,
  ...partTabsTexts,
  ...partsTexts,
  ...pendingTexts,
  ...pickerTexts,
  ...printTexts,
  ...propertyListTexts,
  ...queryTexts,
  ...ratingTexts,
  ...readingFontTexts,
  ...readingModeTexts,
  ...recentTexts,
  ...refsTexts,
  ...registryTexts,
  ...relatedTexts,
  ...rightPanelTexts,
  ...saveBlockTemplateTexts,
  ...schemaTexts,
  ...searchDialogTexts,
  ...searchPageTexts,
  ...sessionGuardTexts,
  ...settingsTexts,
  ...shellCreateTexts,
  ...shortcutsPageTexts,
  ...sidebarUserTexts,
  ...sigmaCanvasTexts,
  ...singleKeysTexts,
  ...slashTexts,
  ...subscriptionTexts,
  ...suggestPopupTexts,
  ...syncStatusTexts,
  ...tableBlockTexts,
  ...tableOfContentsTexts,
  ...tabsBlockTexts,
  ...tagListTexts,
  ...tagTidyTexts,
  ...tagWallTexts,
  ...tagsTexts,
  ...tasksTexts,
  ...templateBannerTexts,
  ...templateInsertTexts,
  ...templateKindsTexts,
  ...templatesTexts,
  ...templatesPageTexts,
  ...themeMenuTexts,
  ...tidyHeadingsTexts,
  ...titlePathTexts,
  ...topBarTexts,
  ...trashBannerTexts,
  ...trashPageTexts,
  ...treeTexts,
  ...treeViewTexts,
  ...wenguTexts,
  ...wikiEditTexts,
  ...wordCountTexts,
  ...workspaceTabsTexts,
  ...zevrinTexts,
  ...zoomBarTexts,
  ...zoomDialogTexts,
} as const

/** A key without a text does not compile. */
export type MessageKey = keyof typeof messages
