/**
 * Trails and bloom. What shines is drawn a second time, small and on black; that is fed back onto itself, blurred, and
 * added over the finished picture, so the dancers keep their own colours.
 */
import * as THREE from "three";
import { FullScreenQuad } from "three/addons/postprocessing/Pass.js";
import { GLOW_LAYER } from "./light.ts";

const VERTEX = `varying vec2 at;
  void main() { at = uv; gl_Position = vec4(position.xy, 0.0, 1.0); }`;

const COPY = `uniform sampler2D source;
  void main() { gl_FragColor = vec4(texture2D(source, at).rgb, 1.0); }`;

// The 0.004 lets a trail die away wholly in buffers of 8 bits.
const TRAIL = `uniform sampler2D previous, glow;
  uniform float decay, zoom, turn, inject, aspect;
  void main() {
    vec2 centre = vec2(0.5, 0.46), wide = vec2(aspect, 1.0);
    vec2 d = (at - centre) * wide;
    d = vec2(d.x * cos(turn) + d.y * sin(turn), -d.x * sin(turn) + d.y * cos(turn));
    vec3 before = texture2D(previous, d / zoom / wide + centre).rgb;
    gl_FragColor = vec4(max(before * decay - 0.004, 0.0) + texture2D(glow, at).rgb * inject, 1.0);
  }`;

// Nine taps of a binomial, folded into five by the linear filter.
const BLUR = `uniform sampler2D source;
  uniform vec2 texel;
  vec3 pair(float apart) {
    return texture2D(source, at + texel * apart).rgb + texture2D(source, at - texel * apart).rgb;
  }
  void main() {
    vec3 middle = texture2D(source, at).rgb * 0.2270270270;
    gl_FragColor = vec4(middle + pair(1.3846153846) * 0.3162162162 + pair(3.2307692308) * 0.0702702703, 1.0);
  }`;

// The ripples of a drop pile up and would burn the hall white, so the light loses most of its grey and has a ceiling.
const COMPOSITE = `uniform sampler2D trail, near, far;
  uniform float trailGain, bloomGain;
  void main() {
    vec3 bloom = texture2D(near, at).rgb * 0.75 + texture2D(far, at).rgb * 0.85;
    vec3 light = texture2D(trail, at).rgb * trailGain + bloom * bloomGain;
    light -= 0.7 * min(light.r, min(light.g, light.b));
    const float ceiling = 0.045;
    gl_FragColor = vec4(light / length(vec2(1.0, luminance(light) / ceiling)), 1.0);
    #include <colorspace_fragment>
  }`;

/** What becomes of the trail in one frame, and how much of the new glow joins it. */
export type Drift = { decay: number; zoom: number; turn: number; inject: number; aspect: number };

type Target = THREE.WebGLRenderTarget;
type Buffers = { glow: Target; trail: [Target, Target]; near: [Target, Target]; far: [Target, Target] };

function passOf<Name extends string>(
  shader: string,
  names: Name[],
  blending: THREE.Blending = THREE.NoBlending,
) {
  const uniforms = Object.fromEntries(names.map((name) => [name, new THREE.Uniform<unknown>(null)]));
  const material = new THREE.ShaderMaterial({
    uniforms,
    vertexShader: VERTEX,
    fragmentShader: `varying vec2 at;\n${shader}`,
    blending,
    depthTest: false,
    depthWrite: false,
  });
  return {
    material,
    set(name: Name, value: unknown): void {
      uniforms[name]!.value = value;
    },
  };
}

export function createPost(renderer: THREE.WebGLRenderer) {
  const floats = ["EXT_color_buffer_half_float", "EXT_color_buffer_float"].some((name) =>
    renderer.extensions.has(name),
  );
  const type = floats ? THREE.HalfFloatType : THREE.UnsignedByteType;
  const copy = passOf(COPY, ["source"]);
  const trail = passOf(TRAIL, ["previous", "glow", "decay", "zoom", "turn", "inject", "aspect"]);
  const blur = passOf(BLUR, ["source", "texel"]);
  const composite = passOf(
    COMPOSITE,
    ["trail", "near", "far", "trailGain", "bloomGain"],
    THREE.AdditiveBlending,
  );
  const quad = new FullScreenQuad();
  const texel = new THREE.Vector2();
  const clearColour = new THREE.Color();
  const hidden = new Set<THREE.Object3D>();
  const silenced = new Set<THREE.Material>();
  let buffers: Buffers | null = null;
  let madeFor = "";
  /** What the last bloom was made from. */
  let source: Target | null = null;

  function run({ material }: { material: THREE.Material }, target: Target | null): void {
    const { autoClear } = renderer;
    renderer.autoClear = false;
    renderer.setRenderTarget(target);
    quad.material = material;
    quad.render(renderer);
    renderer.autoClear = autoClear;
  }

  function blacken(target: Target): void {
    renderer.getClearColor(clearColour);
    renderer.setRenderTarget(target);
    renderer.setClearColor(0x000000);
    renderer.clear();
    renderer.setClearColor(clearColour);
    renderer.setRenderTarget(null);
  }

  /** What doesn't shine only hides what is behind it; what can't even do that is left out. */
  function darken(thing: THREE.Object3D): void {
    if (thing.layers.isEnabled(GLOW_LAYER)) return;
    if (!("material" in thing && thing.material instanceof THREE.Material)) return;
    if (!thing.material.depthWrite) hidden.add(thing);
    else if (thing.material.colorWrite) silenced.add(thing.material);
  }

  function drawGlow(scene: THREE.Scene, camera: THREE.Camera, target: Target): void {
    const { fog } = scene;
    const { autoClear } = renderer;
    scene.traverseVisible(darken);
    for (const thing of hidden) thing.visible = false;
    for (const material of silenced) material.colorWrite = false;
    scene.fog = null;
    blacken(target);
    renderer.autoClear = false;
    renderer.setRenderTarget(target);
    renderer.render(scene, camera);
    renderer.autoClear = autoClear;
    scene.fog = fog;
    for (const thing of hidden) thing.visible = true;
    for (const material of silenced) material.colorWrite = true;
    hidden.clear();
    silenced.clear();
  }

  function feedTrail({ glow, trail: pair }: Buffers, drift: Drift): Target {
    trail.set("previous", pair[0].texture);
    trail.set("glow", glow.texture);
    trail.set("decay", drift.decay);
    trail.set("zoom", drift.zoom);
    trail.set("turn", drift.turn);
    trail.set("inject", drift.inject);
    trail.set("aspect", drift.aspect);
    run(trail, pair[1]);
    pair.reverse();
    return pair[0];
  }

  function bloom(from: Target, [result, spare]: [Target, Target]): void {
    copy.set("source", from.texture);
    run(copy, result);
    blur.set("source", result.texture);
    blur.set("texel", texel.set(1 / result.width, 0));
    run(blur, spare);
    blur.set("source", spare.texture);
    blur.set("texel", texel.set(0, 1 / result.height));
    run(blur, result);
  }

  function free(): void {
    for (const target of Object.values(buffers ?? {}).flat()) target.dispose();
    buffers = source = null;
    madeFor = "";
  }

  return {
    free,
    /** Buffers at `scale` of a drawing buffer's size. The trails go on when nothing has changed. */
    resize(width: number, height: number, scale: number): void {
      const wanted = [width, height, scale].join();
      if (wanted === madeFor) return;
      free();
      const target = (share: number, depthBuffer = false): Target => {
        const side = (full: number) => Math.max(2, Math.floor(Math.round(full * scale) * share));
        const made = new THREE.WebGLRenderTarget(side(width), side(height), { type, depthBuffer });
        blacken(made);
        return made;
      };
      const pair = (share: number): [Target, Target] => [target(share), target(share)];
      buffers = { glow: target(1, true), trail: pair(1), near: pair(1 / 2), far: pair(1 / 4) };
      madeFor = wanted;
    },
    wipe(): void {
      buffers?.trail.forEach(blacken);
    },
    /** Before the picture is drawn. Without a drift there is no trail, only the bloom. */
    prepare(scene: THREE.Scene, camera: THREE.Camera, drift: Drift | null): void {
      if (!buffers) return;
      drawGlow(scene, camera, buffers.glow);
      source = drift ? feedTrail(buffers, drift) : buffers.glow;
      bloom(source, buffers.near);
      bloom(buffers.near[0], buffers.far);
      renderer.setRenderTarget(null);
    },
    /** After the picture is drawn. */
    composite(trailGain: number, bloomGain: number): void {
      if (!buffers || !source) return;
      composite.set("trail", source.texture);
      composite.set("near", buffers.near[0].texture);
      composite.set("far", buffers.far[0].texture);
      composite.set("trailGain", source === buffers.glow ? 0 : trailGain);
      composite.set("bloomGain", bloomGain);
      run(composite, null);
    },
    dispose(): void {
      free();
      for (const { material } of [copy, trail, blur, composite]) material.dispose();
      quad.dispose();
    },
  };
}
