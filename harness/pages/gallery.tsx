// All controls in all states, for development: /gallery.html?theme=nord&mode=dark&contrast=high
import "./page.css"
import { createRoot } from "react-dom/client"
import {
  initTheme,
  setColorMode,
  setColorTheme,
  setContrast,
} from "#core/navigation/theme/themeStore.ts"
import { initLanguage } from "#model/i18n/translate.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import { Toaster } from "#shared/controls/Toaster.tsx"
import { builtInThemes, type ColorMode, type ContrastChoice } from "#shared/lib/theme/themes.ts"
import { Buttons, Choices, Fields } from "./gallery/PlainControls.tsx"
import { Popups } from "./gallery/Popups.tsx"
import { States, Writing } from "./gallery/Surfaces.tsx"

/**
 * Each section keeps its own state, so they can be reordered or removed singly. The toaster stands
 * outside the sheet, and the provider wraps everything that may show a tooltip.
 */
const Gallery = () => (
  <TooltipProvider delay={500}>
    <div className="min-h-full bg-sidebar md:p-2">
      <main className="sheet mx-auto grid max-w-215 gap-8.5 px-5 py-6.5 md:px-14">
        <Writing />
        <Buttons />
        <Choices />
        <Fields />
        <Popups />
        <States />
      </main>
    </div>
    <Toaster />
  </TooltipProvider>
)

const query = new URLSearchParams(location.search)
// Chinese whatever the browser prefers, and the choice isn't saved.
initLanguage({ preferred: ["zh-CN"], save: () => {} })
initTheme(() => [])
// A missing parameter gives the first built-in theme, light mode and default contrast. The casts
// below check nothing at run time, so the address must use valid names.
setColorTheme(query.get("theme") ?? builtInThemes[0].id)
setColorMode((query.get("mode") ?? "light") as ColorMode)
setContrast((query.get("contrast") ?? "default") as ContrastChoice)
createRoot(document.getElementById("root")!).render(<Gallery />)
