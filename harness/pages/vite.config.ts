import tailwindcss from "@tailwindcss/vite"
import react from "@vitejs/plugin-react"

/** Pages that show parts of the application by themselves, for people and for the browser tests. */
export default { plugins: [react(), tailwindcss()] }
