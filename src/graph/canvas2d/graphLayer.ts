/**
 * Draws thousands of discs and lines with WebGL 2. There is no vertex data: the shader takes the
 * disc or line from the number of a vertex, and its properties from textures. So a frame only
 * sends one table of places.
 */
import type { Rgb } from "#shared/lib/theme/hexColor.ts"
import type { LineLook } from "../shared/graphPalette.ts"
import type { Camera2D } from "./camera2D.ts"

/**
 * Entry i of a table lies at column i % 1024 in row i / 1024, so entry 2500 is at column 452 of
 * row 2. The shaders get the same number pasted in, which keeps their lookups in step with the
 * flat arrays of Table.
 */
const columns = 1024

/**
 * Places stay in pixels until onScreen turns them into clip space, where y points up: on 800 by
 * 600, (0, 0) becomes (-1, 1). Radii grow with the root of the scale, so at scale 4 distances are
 * four times as long but discs only twice as wide.
 */
const common = `#version 300 es
precision highp float;
uniform vec3 camera; // pan x, pan y, scale
uniform vec2 size;
uniform float ratio; // device pixels for each pixel
uniform sampler2D discs; // x, y, radius at a scale of 1, opacity
uniform sampler2D looks; // red, green, blue, whether it has a rim
uniform sampler2D lines; // from disc, to disc, opacity
vec4 row(sampler2D table, int i) { return texelFetch(table, ivec2(i % ${columns}, i / ${columns}), 0); }
float radiusOf(vec4 disc) { return disc.z * sqrt(camera.z); } // the nearer, the more room between them
vec4 onScreen(vec2 p) { return vec4(p / size * vec2(2, -2) + vec2(-1, 1), 0, 1); }
const vec2 corners[6] = vec2[6](vec2(-1), vec2(1, -1), vec2(-1, 1), vec2(-1, 1), vec2(1, -1), vec2(1));
`

/**
 * Six vertices make the square of one disc: vertex 13 is corner 1 of disc 2. The square reaches
 * one pixel past the radius, to leave room for the softened edge.
 */
const discVertex = `${common}
uniform vec3 rim;
out vec4 fill; out vec3 edge; out vec2 at; out float radius;
void main() {
  int i = gl_VertexID / 6;
  vec4 disc = row(discs, i), look = row(looks, i);
  radius = radiusOf(disc);
  at = corners[gl_VertexID % 6] * (radius + 1.);
  fill = vec4(look.rgb, disc.w);
  edge = look.a > 0. ? rim : look.rgb;
  gl_Position = onScreen(disc.xy * camera.z + camera.xy + at);
}`

/**
 * The edge is softened over one device pixel: with radius 10 and ratio 2, coverage is 1 at 9.75, a
 * half at 10 and 0 at 10.25. The colour is multiplied by the opacity, as the blending set up in
 * GraphLayer expects.
 */
const discFragment = `#version 300 es
precision highp float;
uniform float ratio;
in vec4 fill; in vec3 edge; in vec2 at; in float radius; out vec4 pixel;
float within(float r) { return clamp((r - length(at)) * ratio + .5, 0., 1.); }
void main() {
  float opacity = fill.a * within(radius);
  pixel = vec4(mix(edge, fill.rgb, within(radius * .8)) * opacity, opacity);
}`

/**
 * A line that belongs to the other pass, or whose discs touch, gets all six corners at one point
 * off the screen and so draws nothing. This test must stay before the division by far, which is 0
 * for two discs in one place. With radii of 10 and 20 and 100 between the centres, a line runs
 * from 10 to 80.
 */
const lineVertex = `${common}
uniform float lit; // the disc whose lines stand out, or -1
uniform bool drawsLit;
uniform vec4 colour;
uniform float thick;
out vec4 fill; out float across;
void main() {
  vec4 line = row(lines, gl_VertexID / 6);
  bool isLit = line.x == lit || line.y == lit;
  vec4 a = row(discs, int(line.x)), b = row(discs, int(line.y));
  vec2 p = a.xy * camera.z + camera.xy, way = (b.xy - a.xy) * camera.z, c = corners[gl_VertexID % 6];
  float far = length(way), from = radiusOf(a), to = far - radiusOf(b); // from rim to rim
  if (isLit != drawsLit || to <= from) { gl_Position = vec4(2, 2, 2, 1); return; }
  way /= far;
  across = c.y * (thick / 2. + .5 / ratio);
  fill = colour * line.z;
  gl_Position = onScreen(p + way * mix(from, to, c.x * .5 + .5) + vec2(-way.y, way.x) * across);
}`

const lineFragment = `#version 300 es
precision highp float;
uniform float ratio; uniform float thick;
in vec4 fill; in float across; out vec4 pixel;
void main() { pixel = fill * clamp((thick / 2. - abs(across)) * ratio + .5, 0., 1.); }`

/** A texture with four numbers for each disc or line. */
class Table {
  /**
   * Replaced whenever reserve grows the table, so a reference from before that call may be stale.
   */
  data = new Float32Array(0)
  private rows = 0
  private readonly gl: WebGL2RenderingContext
  private readonly unit: number

  /**
   * Each table keeps a texture unit to itself, so draw has no textures to bind. Nearest filtering
   * is needed because the default expects mipmaps, which these textures lack.
   */
  constructor(gl: WebGL2RenderingContext, unit: number) {
    this.gl = gl
    this.unit = unit
    gl.activeTexture(gl.TEXTURE0 + unit)
    gl.bindTexture(gl.TEXTURE_2D, gl.createTexture())
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.NEAREST)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.NEAREST)
    this.reserve(1)
  }

  /**
   * Growing at least doubles the rows: with 3 rows, 3100 entries need 4 and get 6. Array and
   * texture both start again at zero, so after growth every number has to be written anew, not
   * just those that changed.
   */
  reserve(count: number): void {
    const { gl } = this
    const needed = Math.ceil(count / columns)
    if (needed <= this.rows) return
    this.rows = Math.max(needed, 2 * this.rows)
    this.data = new Float32Array(4 * columns * this.rows)
    gl.activeTexture(gl.TEXTURE0 + this.unit)
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA32F, columns, this.rows, 0, gl.RGBA, gl.FLOAT, null)
  }

  /**
   * Uploads whole rows, so 1025 entries send 2048. The count must have been reserved before.
   */
  send(count: number): void {
    const { gl } = this
    const rows = Math.ceil(count / columns)
    gl.activeTexture(gl.TEXTURE0 + this.unit)
    gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, columns, rows, gl.RGBA, gl.FLOAT, this.data)
  }
}

/**
 * The index of a name is its texture unit, both for the tables in GraphLayer and for the samplers
 * in createProgram. The names must match those in the shaders.
 */
const tableNames = ["discs", "looks", "lines"] as const

const createProgram = (gl: WebGL2RenderingContext, vertex: string, fragment: string) => {
  const program = gl.createProgram()
  for (const [type, source] of [
    [gl.VERTEX_SHADER, vertex],
    [gl.FRAGMENT_SHADER, fragment],
  ] as const) {
    const shader = gl.createShader(type)!
    gl.shaderSource(shader, source)
    gl.compileShader(shader)
    gl.attachShader(program, shader)
  }
  gl.linkProgram(program)
  // A shader that fails to compile also fails the link, so one check covers both. A lost context
  // is not reported here, as the webglcontextlost listener deals with it.
  if (!gl.getProgramParameter(program, gl.LINK_STATUS) && !gl.isContextLost()) {
    throw new Error(gl.getProgramInfoLog(program) ?? "WebGL")
  }
  // biome-ignore lint/correctness/useHookAtTopLevel: WebGL only names it like a hook of React.
  const choose = () => gl.useProgram(program)
  // Uniforms go to the program in use, so it must be chosen before the samplers are set.
  choose()
  for (const [unit, name] of tableNames.entries()) {
    gl.uniform1i(gl.getUniformLocation(program, name), unit)
  }
  const places = new Map<string, WebGLUniformLocation | null>()
  const place = (name: string) => {
    if (!places.has(name)) places.set(name, gl.getUniformLocation(program, name))
    return places.get(name)!
  }
  return { choose, place }
}

interface LayerFrame {
  readonly camera: Camera2D
  readonly discCount: number
  readonly lineCount: number
  readonly line: LineLook
  /** The disc whose lines are highlighted and drawn above the others, or -1. */
  readonly lit: number
  readonly litLine: LineLook
  /** The colour of the rim that some discs have. */
  readonly rim: Rgb
}

export class GraphLayer {
  readonly discs: Table
  readonly looks: Table
  readonly lines: Table
  private readonly canvas = document.createElement("canvas")
  private readonly gl: WebGL2RenderingContext
  private readonly discProgram: ReturnType<typeof createProgram>
  private readonly lineProgram: ReturnType<typeof createProgram>
  private readonly onLost: () => void
  private ratio = 1

  /** Throws if the browser has no WebGL 2. */
  constructor(container: HTMLElement, onLost: () => void) {
    const gl = this.canvas.getContext("webgl2", { antialias: false })
    if (!gl) throw new Error("WebGL 2")
    this.gl = gl
    const [discs, looks, lines] = tableNames.map((_, unit) => new Table(gl, unit))
    this.discs = discs!
    this.looks = looks!
    this.lines = lines!
    this.discProgram = createProgram(gl, discVertex, discFragment)
    this.lineProgram = createProgram(gl, lineVertex, lineFragment)
    gl.enable(gl.BLEND)
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA)
    this.onLost = onLost
    this.canvas.addEventListener("webglcontextlost", onLost)
    this.canvas.className = "absolute inset-0 size-full"
    container.append(this.canvas)
  }

  /**
   * The canvas is counted in device pixels: a width of 801 at ratio 1.5 becomes 1202. Setting its
   * size empties it, so a draw has to follow.
   */
  resize(width: number, height: number, ratio: number): void {
    this.ratio = ratio
    this.canvas.width = Math.round(width * ratio)
    this.canvas.height = Math.round(height * ratio)
  }

  /**
   * Later shapes cover earlier ones, so plain lines come first, then the lit ones, then the discs.
   * With lit at -1 no line matches, and the first pass draws them all.
   */
  draw(frame: LayerFrame): void {
    const { gl, canvas, discProgram, lineProgram } = this
    const { discCount, lineCount, line, lit, litLine, rim } = frame
    gl.viewport(0, 0, canvas.width, canvas.height)
    gl.clear(gl.COLOR_BUFFER_BIT)
    lineProgram.choose()
    this.setCamera(lineProgram, frame.camera)
    gl.uniform1f(lineProgram.place("lit"), lit)
    this.drawLines(lineCount, line, false)
    if (lit >= 0) this.drawLines(lineCount, litLine, true)
    discProgram.choose()
    this.setCamera(discProgram, frame.camera)
    const [red, green, blue] = rim
    gl.uniform3f(discProgram.place("rim"), red / 255, green / 255, blue / 255)
    gl.drawArrays(gl.TRIANGLES, 0, 6 * discCount)
  }

  private setCamera(program: GraphLayer["discProgram"], camera: Camera2D): void {
    const { gl, ratio } = this
    gl.uniform3f(program.place("camera"), camera.panX, camera.panY, camera.scale)
    gl.uniform2f(program.place("size"), camera.width, camera.height)
    gl.uniform1f(program.place("ratio"), ratio)
  }

  /**
   * Either pass goes through all lines, and the vertex shader drops those of the other. Colours
   * are sent multiplied by the opacity: red 255 at 0.4 becomes 0.4.
   */
  private drawLines(count: number, { color, opacity, width }: LineLook, drawsLit: boolean): void {
    const { gl, lineProgram } = this
    const [red, green, blue] = color.map(part => (part / 255) * opacity) as [number, number, number]
    gl.uniform1i(lineProgram.place("drawsLit"), Number(drawsLit))
    gl.uniform4f(lineProgram.place("colour"), red, green, blue, opacity)
    gl.uniform1f(lineProgram.place("thick"), width)
    gl.drawArrays(gl.TRIANGLES, 0, 6 * count)
  }

  /** Must be called, since browsers allow only a few WebGL contexts and keep forgotten ones. */
  destroy(): void {
    // Losing the context on purpose fires the same event, so the listener goes first, or onLost
    // would run.
    this.canvas.removeEventListener("webglcontextlost", this.onLost)
    this.gl.getExtension("WEBGL_lose_context")?.loseContext()
    this.canvas.remove()
  }
}
