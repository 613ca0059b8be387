/**
 * Draws the discs and lines of the deep graph. As in the flat one, there is no vertex data: the shader
 * takes the disc or line from the number of a vertex, and its properties from textures.
 */
import {
  BufferGeometry,
  CustomBlending,
  DataTexture,
  FloatType,
  type IUniform,
  Mesh,
  OneFactor,
  RGBAFormat,
  Scene,
  ShaderMaterial,
  type ShaderMaterialParameters,
  Vector2,
  Vector3,
  Vector4,
  WebGLRenderer,
} from "three"
import type { Rgb } from "#shared/lib/theme/hexColor.ts"
import type { LineLook } from "../shared/graphPalette.ts"
import type { DeepCamera } from "./deepCamera.ts"

/**
 * Texels in a row of each table. The shaders and `Table` must agree on it: entry 2500 is in row 2,
 * column 452.
 */
const columns = 1024

/**
 * Shared by the shaders. `clearness` falls from 1 to 0 between the two fog distances: with a fog
 * from 100 to 300, a depth of 150 gives 0.75. The six corners form two triangles, so vertex 13 is
 * corner 1 of entry 2.
 */
const common = `
uniform sampler2D uDiscs; // x, y, z, radius
uniform vec2 uFog; // where notes begin to fade, and where they are gone
vec4 row(sampler2D table, int i) { return texelFetch(table, ivec2(i % ${columns}, i / ${columns}), 0); }
float clearness(float depth) { return clamp((uFog.y - depth) / (uFog.y - uFog.x), 0., 1.); }
const vec2 corners[6] = vec2[6](vec2(-1), vec2(1, -1), vec2(-1, 1), vec2(-1, 1), vec2(1, -1), vec2(1));
`

/**
 * Builds a square that faces the camera. `pixel` is the length of one pixel at the disc's depth:
 * at depth 1000 and a focal length of 500 it is 2 units, so a radius of 30 takes 15 pixels. The
 * square is one pixel larger on each side to leave room for the soft rim. Opacity and fog are
 * mixed into the ground colour, so the inside of a faded disc still hides what is behind it.
 */
const discVertex = `${common}
uniform sampler2D uLooks; // red, green, blue, opacity
uniform vec3 uGround;
uniform float uFocal, uRatio;
uniform float uNodeScale; // the radius of all discs, times this
uniform float uMaxRadius; // in pixels
varying vec3 colour; varying vec2 at; varying float size;
void main() {
  int i = gl_VertexID / 6;
  vec4 disc = row(uDiscs, i), look = row(uLooks, i);
  vec4 place = viewMatrix * vec4(disc.xyz, 1.);
  float pixel = max(-place.z, 0.) / uFocal, radius = min(disc.w * uNodeScale, uMaxRadius * pixel);
  at = corners[gl_VertexID % 6] * (1. + pixel / max(radius, 1e-6));
  place.xy += at * radius;
  size = radius / pixel * uRatio; // in device pixels
  colour = mix(uGround, look.rgb, look.a * clearness(-place.z));
  gl_Position = projectionMatrix * place;
}`

// Discs hide everything behind them. Their rims are drawn last, since they are mixed with the
// colours behind them.
const discFragment = `
uniform bool uDrawsRims;
varying vec3 colour; varying vec2 at; varying float size;
void main() {
  float opacity = clamp((1. - length(at)) * size + .5, 0., 1.);
  if (opacity == 0. || uDrawsRims == (opacity == 1.)) discard;
  gl_FragColor = vec4(colour, 1) * opacity;
}`

/**
 * Makes a strip of even width on the screen for each line. Both line meshes run through the same
 * table, and a line that belongs to the other one keeps the position (2, 2, 2, 1), which is
 * outside the view. The cut puts an end at depth 1: for `a.z` = 1 and `b.z` = -3 the share is 0.5,
 * which gives -1. The sideways shift is multiplied by `end.w` to cancel the later perspective
 * division.
 */
const lineVertex = `${common}
uniform sampler2D uLines; // from disc, to disc, opacity
uniform vec2 uScreen;
uniform float uRatio; // device pixels for each pixel
uniform float uLit; // the disc whose lines stand out, or -1
uniform bool uDrawsLit;
uniform vec4 uLook;
uniform float uThick;
varying vec4 colour; varying float depth, across;
const float nearest = 1.;
void main() {
  vec4 line = row(uLines, gl_VertexID / 6);
  vec4 a = viewMatrix * vec4(row(uDiscs, int(line.x)).xyz, 1.);
  vec4 b = viewMatrix * vec4(row(uDiscs, int(line.y)).xyz, 1.);
  bool isLit = line.x == uLit || line.y == uLit;
  gl_Position = vec4(2, 2, 2, 1);
  if (isLit != uDrawsLit || min(a.z, b.z) > -nearest) return;
  // A point behind the camera has no place on the screen, so the line is cut.
  if (a.z > -nearest) a = mix(b, a, (b.z + nearest) / (b.z - a.z));
  if (b.z > -nearest) b = mix(a, b, (a.z + nearest) / (a.z - b.z));
  a = projectionMatrix * a; b = projectionMatrix * b;
  vec2 corner = corners[gl_VertexID % 6], way = (b.xy / b.w - a.xy / a.w) * uScreen;
  float far = length(way), side = corner.y * (uThick / 2. + .5 / uRatio);
  if (far == 0.) return;
  vec4 end = corner.x < 0. ? a : b;
  end.xy += vec2(-way.y, way.x) / far * side * 2. / uScreen * end.w;
  gl_Position = end;
  depth = end.w;
  across = side * end.w; // to be even on the screen
  colour = vec4(uLook.rgb, uLook.a * line.z);
}`

/**
 * `gl_FragCoord.w` undoes the factor `end.w` in `across`, which gives the distance from the middle
 * of the line in pixels. With a width of 2 and a ratio of 1, the cover is 1 in the middle, 0.5 at
 * one pixel and 0 at 1.5. The colour is already multiplied by its opacity, as `mixed` expects.
 */
const lineFragment = `${common}
uniform float uRatio; uniform float uThick;
varying vec4 colour; varying float depth, across;
void main() {
  float within = clamp((uThick / 2. - abs(across * gl_FragCoord.w)) * uRatio + .5, 0., 1.);
  gl_FragColor = vec4(colour.rgb, 1) * colour.a * within * clearness(depth);
}`

/** A texture with four numbers for each disc or line. */
class Table {
  /**
   * Materials hold this object, not the texture, so they find the new texture when `reserve`
   * replaces `value`.
   */
  readonly uniform: IUniform<DataTexture>

  constructor() {
    this.uniform = { value: this.texture(1) }
  }

  private texture(rows: number): DataTexture {
    const data = new Float32Array(4 * columns * rows)
    return new DataTexture(data, columns, rows, RGBAFormat, FloatType)
  }

  /** Makes room for so many entries. The caller fills them, and all are sent again. */
  reserve(count: number): Float32Array {
    const { value } = this.uniform
    const rows = Math.ceil(count / columns)
    // Grows to at least twice the height, so that slowly rising counts don't need a new texture
    // each time: from 2 rows, a need for 3 gives 4. The old numbers aren't copied, and the table
    // doesn't shrink.
    if (rows > value.image.height) {
      value.dispose()
      this.uniform.value = this.texture(Math.max(rows, 2 * value.image.height))
    }
    return this.uniform.value.image.data as Float32Array
  }

  send(): void {
    // three.js uploads the array at the next render, so call this after filling it.
    this.uniform.value.needsUpdate = true
  }

  stop(): void {
    this.uniform.value.dispose()
  }
}

const fraction = ([red, green, blue]: Rgb) => [red / 255, green / 255, blue / 255] as const

interface DeepFrame {
  readonly camera: DeepCamera
  readonly discCount: number
  readonly lineCount: number
  /** The factor for the radius of all discs. */
  readonly nodeScale: number
  /** The largest radius of a disc, in pixels. */
  readonly largest: number
  readonly line: LineLook
  /** The disc whose lines are highlighted and drawn above the others, or -1. */
  readonly lit: number
  readonly litLine: LineLook
}

/**
 * Callers fill `discs`, `looks` and `lines` through `reserve` and `send`, then call `draw` with
 * the counts. An entry has the same index in `discs` and `looks`, and lines name their ends by
 * that index.
 */
export class DeepLayer {
  readonly canvas = document.createElement("canvas")
  readonly discs = new Table()
  readonly looks = new Table()
  readonly lines = new Table()
  private readonly renderer: WebGLRenderer
  private readonly scene = new Scene()
  /**
   * These objects are part of the uniforms of every material, so setting a value once reaches
   * discs and lines alike.
   */
  private readonly shared = {
    uDiscs: this.discs.uniform,
    uFog: { value: new Vector2() },
    uScreen: { value: new Vector2() },
    uRatio: { value: 1 },
  }
  private readonly discUniforms = {
    uLooks: this.looks.uniform,
    uGround: { value: new Vector3() },
    uFocal: { value: 1 },
    uNodeScale: { value: 1 },
    uMaxRadius: { value: 1 },
  }
  private readonly discMeshes: readonly Mesh<BufferGeometry, ShaderMaterial>[]
  private readonly plainLines: Mesh<BufferGeometry, ShaderMaterial>
  private readonly litLines: Mesh<BufferGeometry, ShaderMaterial>
  private readonly onLost: () => void

  /** Throws if the browser has no WebGL 2. */
  constructor(container: HTMLElement, onLost: () => void) {
    const { canvas } = this
    const context = canvas.getContext("webgl2", { antialias: false })
    if (!context) throw new Error("WebGL 2")
    this.renderer = new WebGLRenderer({ canvas, context })
    // Objects are then drawn in the order in which they were added, on which the layers depend:
    // plain lines, highlighted lines, insides of discs, rims.
    this.renderer.sortObjects = false
    // Checking would hold up the page until the shaders are compiled.
    this.renderer.debug.checkShaderErrors = false
    this.plainLines = this.addLines(false)
    this.litLines = this.addLines(true)
    this.discMeshes = [this.addDiscs(false), this.addDiscs(true)]
    this.onLost = onLost
    canvas.addEventListener("webglcontextlost", onLost)
    canvas.className = "absolute inset-0 size-full"
    container.append(canvas)
  }

  /** Mixes colours by opacity. `transparent` isn't used, since three.js would draw such objects last. */
  private readonly mixed = {
    blending: CustomBlending,
    blendSrc: OneFactor,
    depthWrite: false,
  } as const

  private add(parameters: ShaderMaterialParameters): Mesh<BufferGeometry, ShaderMaterial> {
    // Copies the references, not the uniforms themselves, so later changes to `shared` still
    // arrive.
    const uniforms = { ...this.shared, ...parameters.uniforms }
    const mesh = new Mesh(new BufferGeometry(), new ShaderMaterial({ ...parameters, uniforms }))
    // The geometry has no positions from which three.js could work out bounds for culling.
    mesh.frustumCulled = false
    this.scene.add(mesh)
    return mesh
  }

  /**
   * Both meshes cover all discs, and the fragment shader keeps either the opaque pixels or the
   * rims. The opaque ones write depth, so rims behind them stay hidden.
   */
  private addDiscs(drawsRims: boolean): Mesh<BufferGeometry, ShaderMaterial> {
    return this.add({
      ...(drawsRims && this.mixed),
      vertexShader: discVertex,
      fragmentShader: discFragment,
      uniforms: { ...this.discUniforms, uDrawsRims: { value: drawsRims } },
    })
  }

  /** Adds lines below all discs. */
  private addLines(drawsLit: boolean): Mesh<BufferGeometry, ShaderMaterial> {
    // Lines neither test nor write depth. They come first, so discs simply paint over them,
    // whatever their distance.
    return this.add({
      vertexShader: lineVertex,
      fragmentShader: lineFragment,
      ...this.mixed,
      depthTest: false,
      uniforms: {
        uLines: this.lines.uniform,
        uLit: { value: -1 },
        uDrawsLit: { value: drawsLit },
        uLook: { value: new Vector4() },
        uThick: { value: 1 },
      },
    })
  }

  setGround(ground: Rgb): void {
    this.discUniforms.uGround.value.set(...fraction(ground))
  }

  /**
   * Takes CSS pixels. `uScreen` stays in them, and the shaders use `uRatio` where they need device
   * pixels.
   */
  resize(width: number, height: number): void {
    this.renderer.setDrawingBufferSize(width, height, devicePixelRatio)
    this.shared.uScreen.value.set(width, height)
    this.shared.uRatio.value = devicePixelRatio
  }

  /**
   * Settle the camera beforehand, as this doesn't update its projection.
   */
  draw(frame: DeepFrame): void {
    const { camera, discCount, lineCount, line, lit, litLine } = frame
    this.shared.uFog.value.set(...camera.fog)
    this.discUniforms.uFocal.value = camera.focal
    this.discUniforms.uNodeScale.value = frame.nodeScale
    this.discUniforms.uMaxRadius.value = frame.largest
    // Six vertices for each disc, so 500 discs take 3000. Entries beyond the count may be left
    // over from earlier frames and aren't drawn.
    for (const { geometry } of this.discMeshes) geometry.setDrawRange(0, 6 * discCount)
    this.setLines(this.plainLines, lineCount, line, lit)
    // With `lit` at -1 no line is highlighted, so this pass is skipped, and the plain pass draws
    // all lines because no index equals -1.
    this.setLines(this.litLines, lit < 0 ? 0 : lineCount, litLine, lit)
    this.renderer.render(this.scene, camera.eye)
  }

  private setLines(mesh: DeepLayer["litLines"], count: number, looks: LineLook, lit: number): void {
    const { uniforms } = mesh.material
    uniforms.uLit!.value = lit
    uniforms.uLook!.value.set(...fraction(looks.color), looks.opacity)
    uniforms.uThick!.value = looks.width
    mesh.geometry.setDrawRange(0, 6 * count)
  }

  /** Must be called, since browsers allow only a few WebGL contexts and keep forgotten ones. */
  destroy(): void {
    // Comes first, since `forceContextLoss` below would otherwise report this intended loss to
    // `onLost`.
    this.canvas.removeEventListener("webglcontextlost", this.onLost)
    for (const mesh of [...this.discMeshes, this.plainLines, this.litLines]) {
      mesh.geometry.dispose()
      mesh.material.dispose()
    }
    for (const table of [this.discs, this.looks, this.lines]) table.stop()
    this.renderer.dispose()
    this.renderer.forceContextLoss()
    this.canvas.remove()
  }
}
