import tailwindcss from "@tailwindcss/vite"
import react from "@vitejs/plugin-react"

/** Serves pages that show single parts of the application, for developers and browser tests. */
export default { plugins: [react(), tailwindcss()] }
