import { clamp } from "#shared/lib/clamp.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { type ObjectProperties, soundProperties } from "../objects/objectRecord.ts"
import { httpSrc } from "./httpUrl.ts"
import { isAssetId } from "./mediaFiles.ts"

/** Backgrounds to choose from where no image is wanted, for light and dark appearance. */
export const coverPresets = [
  {
    name: "teal",
    light: "linear-gradient(135deg,#0f766e,#22d3ee)",
    dark: "linear-gradient(135deg,#134e4a,#0e7490)",
  },
  {
    name: "violet",
    light: "linear-gradient(135deg,#7c3aed,#f472b6)",
    dark: "linear-gradient(135deg,#4c1d95,#9d174d)",
  },
  {
    name: "sunset",
    light: "linear-gradient(135deg,#f59e0b,#ef4444)",
    dark: "linear-gradient(135deg,#92400e,#991b1b)",
  },
  {
    name: "blue",
    light: "linear-gradient(135deg,#1e3a8a,#3b82f6)",
    dark: "linear-gradient(135deg,#172554,#1e40af)",
  },
  {
    name: "stone",
    light: "#e7e5e4",
    dark: "#44403c",
  },
  {
    name: "yellow",
    light: "#fde68a",
    dark: "#713f12",
  },
  {
    name: "green",
    light: "#bbf7d0",
    dark: "#14532d",
  },
  {
    name: "indigo",
    light: "#c7d2fe",
    dark: "#312e81",
  },
] as const

type CoverPreset = (typeof coverPresets)[number]["name"]

/** `y` is the part of the image that shows in the band, in percent from the top. */
export type CoverValue =
  | { readonly assetId: string; readonly y: number }
  | { readonly src: string; readonly y: number }
  | { readonly preset: CoverPreset; readonly y: number }

/** Anything with properties: an object or a draft of one. */
interface WithProperties {
  readonly properties: Readonly<Record<string, unknown>>
}

/** An icon is short text, usually one emoji, which may take several code points. */
export const readIcon = ({ properties }: WithProperties): string | undefined => {
  if (typeof properties.icon !== "string") return undefined
  const icon = properties.icon.replace(/\s/g, "")
  return icon && [...icon].length <= 16 ? icon : undefined
}

export const readCover = ({ properties }: WithProperties): CoverValue | undefined => {
  const cover = properties.cover
  if (!isRecord(cover)) return undefined
  const y = typeof cover.y === "number" && Number.isFinite(cover.y) ? clamp(cover.y, 0, 100) : 50
  if (isAssetId(cover.assetId)) return { assetId: cover.assetId, y }
  const src = httpSrc(cover)
  if (src) return { src, y }
  const preset = coverPresets.find(({ name }) => name === cover.preset)
  return preset && { preset: preset.name, y }
}

/** Icons and covers become markup and addresses, so only valid ones are kept. */
export const cleanProperties = (stored: ObjectProperties): ObjectProperties => {
  const properties = soundProperties(stored)
  if (!("icon" in properties || "cover" in properties)) return properties
  const { icon: _icon, cover: _cover, ...others } = properties
  const icon = readIcon({ properties })
  const cover = readCover({ properties })
  return { ...others, ...(icon && { icon }), ...(cover && { cover }) }
}
