/** The colours of the graph, which come from the theme. */
import { classNodeColorVariable } from "#core/navigation/classLooks/classAppearance.tsx"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import {
  contrastRatio,
  cssColourToRgb,
  hexToRgb,
  mixColors,
  type Rgb,
  rgbToHex,
  rgbToInt,
} from "#shared/lib/theme/hexColor.ts"
import type { SceneNodeLook } from "./sceneGraph.ts"

/** All colours are written as #rrggbb. */
export interface GraphPalette {
  readonly label: string
  readonly labelDim: string
  readonly edge: string
  /** For links of the emphasised note. */
  readonly edgeNear: string
  readonly background: string
  /** For the marks around the selected note. */
  readonly focus: string
}

export const graphPaletteDefaults: { readonly light: GraphPalette; readonly dark: GraphPalette } = {
  light: {
    label: "#3f3f46",
    labelDim: "#c4c4cc",
    edge: "#dcdfe3",
    edgeNear: "#8b8f98",
    background: "#ffffff",
    focus: "#d99a00",
  },
  dark: {
    label: "#e4e4e7",
    labelDim: "#52525b",
    edge: "#3a3f46",
    edgeNear: "#9ca3af",
    background: "#18181b",
    focus: "#ffc403",
  },
}

const variables: Readonly<Record<keyof GraphPalette, string>> = {
  label: "--graph-label",
  labelDim: "--graph-label-dim",
  edge: "--graph-edge",
  edgeNear: "--graph-edge-near",
  background: "--background",
  focus: "--graph-focus",
}

/** The colour of dimmed titles. In some themes it is too faint to be read, and is made stronger here. */
const readableDim = ({ label, labelDim, background }: GraphPalette): string => {
  const steps = [0, 0.2, 0.35, 0.5, 0.65, 0.8].map(weight => mixColors(label, labelDim, weight))
  return steps.find(color => contrastRatio(color, background) >= 4.5) ?? label
}

type Style = Pick<CSSStyleDeclaration, "getPropertyValue">

export const buildGraphPalette = (style: Style, dark: boolean): GraphPalette => {
  const palette = { ...graphPaletteDefaults[dark ? "dark" : "light"] }
  for (const name of Object.keys(variables) as (keyof GraphPalette)[]) {
    const color = style.getPropertyValue(variables[name]).trim()
    if (color) palette[name] = rgbToHex(cssColourToRgb(color))
  }
  palette.labelDim = readableDim(palette)
  return palette
}

const classNodeColour = (classId: string, style: Style): Rgb =>
  cssColourToRgb(style.getPropertyValue(classNodeColorVariable(classId)).trim())

/** On a light background ideas have a rim, since plain gold would be too faint. */
const isIdeaOutlined = (classId: string, dark: boolean): boolean =>
  !dark && classId === classIds.idea

export const nodeLooks = (
  objects: readonly ObjectRecord[],
  style: Style,
  dark: boolean,
): SceneNodeLook[] => {
  const tints = new Map<string, number>()
  const tintOf = (classId: string) => {
    const known = tints.get(classId)
    if (known !== undefined) return known
    const tint = rgbToInt(classNodeColour(classId, style))
    tints.set(classId, tint)
    return tint
  }
  return objects.map(({ id, title, objectClassId }) => ({
    id,
    title,
    tint: tintOf(objectClassId),
    outlined: isIdeaOutlined(objectClassId, dark),
  }))
}

// How the links of a graph look, flat or deep

export interface LineLook {
  readonly color: Rgb
  readonly opacity: number
  /** The width in pixels. */
  readonly width: number
}

export interface LinkLooks {
  readonly plain: LineLook
  /** For links of the emphasised note. */
  readonly near: LineLook
  /** For links of the selected note, while it is emphasised. */
  readonly focus: LineLook
}

export const linkLooks = ({ edge, edgeNear, focus }: GraphPalette): LinkLooks => ({
  plain: { color: hexToRgb(edge), opacity: 1, width: 1 },
  near: { color: hexToRgb(edgeNear), opacity: 1, width: 1 },
  // The finest line that the screen can draw.
  focus: { color: hexToRgb(focus), opacity: 0.9, width: 1 / devicePixelRatio },
})

const crowdedScale = 0.12

/** Makes links fainter from far away, where thousands of them would merge into a grey surface. */
export const linkOpacity = (scale: number): number => Math.min(1, scale / crowdedScale)
