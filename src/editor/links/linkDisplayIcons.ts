import {
  AppWindow,
  Bookmark,
  Link,
  type LucideIcon,
  MessageSquare,
  Newspaper,
  SquarePlay,
} from "lucide-react"
import type { LinkDisplay } from "#model/links/linkBlocks.ts"

/** The icons of the ways to show a link that has a block of its own. */
export const linkDisplayIcons: Readonly<Record<LinkDisplay, LucideIcon>> = {
  link: Link,
  zevrin: Newspaper,
  video: SquarePlay,
  tweet: MessageSquare,
  webembed: AppWindow,
  bookmark: Bookmark,
}
