import { LoaderCircle } from "lucide-react"
import type { ReactNode } from "react"

/** Work whose length nobody knows. */
export const Working = ({ children }: { children: ReactNode }) => (
  <p role="status" className="flex items-center gap-2.5 text-muted-foreground">
    <LoaderCircle aria-hidden className="flex-none animate-spin" />
    {children}
  </p>
)
