/*
 * Lays out the gallery: a titled section stacks its children in a grid, and a row wraps them side
 * by side.
 */
import type { ReactNode } from "react"

export const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="grid gap-3.5">
    <h2 className="text-xs font-medium text-muted-foreground">{title}</h2>
    {children}
  </section>
)

export const Row = ({ children }: { children: ReactNode }) => (
  <div className="flex flex-wrap items-center gap-2.5">{children}</div>
)
