/**
 * Writes the shading program of one material on one kind of mesh. All of it is worked out in the display's own
 * gamma, as the console does: no colour is converted on the way in or out.
 */
import type { ColourStage, Layer, Material, Quad, Shape } from "../../formats/models/model-data.ts";

export const LIGHTS = 2;

const COORD = { uv: 0, reflection: 1 };
/** The passes that a layer takes part in. Diffuse and ambient layers share the first. */
const PASS = { diffuse: 0x10 | 0x40, specular: 0x20, extra: 0x80 };
const TEV_COLOR = 0x40000000;
/**
 * With this bit, `active & TEV_ALPHA` comes out negative in JavaScript: test it for non-zero, not
 * for greater than zero.
 */
const TEV_ALPHA = 0x80000000;
/**
 * These are bits, not choices: a source of 3 multiplies the material's value by the vertex's.
 */
const FROM_MATERIAL = 1;
const FROM_VERTEX = 2;
const ALWAYS = 7;
export const BLEND_TYPE = { blend: 1, subtract: 3 };

export type MeshFacts = Pick<Shape, "color" | "binormal" | "doubleSided" | "farSide">;

/** A layer whose image exists, with its place among the material's layers. */
export type DrawnLayer = Layer & { i: number };

const clamped = (value: string) => `clamp(${value}, 0.0, 1.0)`;

/**
 * The text reads `n` and `halfway`, so it has to stand after both. A reflection turns y round
 * because images lie top row first: a normal of 0.8 upward looks up 0.1, near the top.
 */
function coordinates({ i, coord, source }: DrawnLayer): string {
  if (coord === COORD.uv) return `vUv${source} * xform${i}.xy + xform${i}.zw`;
  if (coord === COORD.reflection) return `(0.5 + vec2(0.5, -0.5) * n.xy) * xform${i}.xy + xform${i}.zw`;
  return `vec2(xform${i}.x * (0.5 + 0.5 * dot(halfway(0), n)), 0.0) + xform${i}.zw`;
}

/**
 * From 0x80 on, a code counts through the constants and then the registers: 0x87 is entry 7, the
 * second register's colour. Codes without an entry read as zero.
 */
function colourInput(code: number, i: number): string {
  const inputs: Record<number, string> = {
    8: `t${i}.rgb`,
    9: `t${i}.aaa`,
    12: "vec3(1.0)",
    13: "vec3(0.5)",
  };
  const constants = [`k${i}.rgb`, `k${i}.rrr`, `k${i}.ggg`, `k${i}.bbb`, `k${i}.aaa`];
  const registers = [`r${i}a.rgb`, `r${i}a.aaa`, `r${i}b.rgb`, `r${i}b.aaa`];
  return inputs[code] ?? [...constants, ...registers][code - 0x80] ?? "vec3(0.0)";
}

/**
 * Counts from 0x40 in the same way: 0x44 is entry 4, the first register's alpha.
 */
function alphaInput(code: number, i: number): string {
  if (code === 4) return `t${i}.a`;
  return [`k${i}.r`, `k${i}.g`, `k${i}.b`, `k${i}.a`, `r${i}a.a`, `r${i}b.a`][code - 0x40] ?? "0.0";
}

/**
 * The sign belongs to the mix alone; bias, scale and clamp follow in that order. Subtracting a mix
 * of 0.2 from a `d` of 0.5, with a bias of 0.5 and a scale of 0.5, gives (0.5 - 0.2 + 0.5) * 0.5 =
 * 0.4.
 */
function stageHalf(tev: ColourStage, half: "color" | "alpha", i: number): string {
  const [a, b, c, d] = tev[`${half}In`].map((code) => (half === "color" ? colourInput : alphaInput)(code, i));
  const sign = tev[`${half}Op`] === 1 ? "-" : "+";
  const bias = ["", " + 0.5", " - 0.5"][tev[`${half}Bias`]] ?? "";
  const scale = ["", " * 2.0", " * 4.0", " * 0.5"][tev[`${half}Scale`]] ?? "";
  const result = `(${d} ${sign} mix(${a}, ${b}, ${c})${bias})${scale}`;
  return tev[`${half}Clamp`] ? clamped(result) : result;
}

/**
 * Leaves this layer's variables in scope for the mixing and the bumps. The sample is routed before
 * the stage reads it, so the stage's constants keep their channels.
 */
function sample(layer: DrawnLayer): string {
  const { i, tev } = layer;
  return `
    vec2 at${i} = ${coordinates(layer)};
    vec4 t${i} = routed(texture2D(map${i}, at${i}));
    vec3 tc${i} = ${tev && tev.active & TEV_COLOR ? stageHalf(tev, "color", i) : `t${i}.rgb`};
    float ta${i} = ${tev && tev.active & TEV_ALPHA ? stageHalf(tev, "alpha", i) : `t${i}.a`};`;
}

/**
 * `c` is the colour so far, and codes that aren't listed leave it alone. Code 2 mixes each channel
 * by its own value: 0.5 toward 0.2 by 0.2 is 0.44.
 */
function mixedColour({ i, colorOp }: DrawnLayer): string {
  const ways: Record<number, string> = {
    1: `mix(c, tc${i}, ta${i})`,
    2: `mix(c, tc${i}, tc${i})`,
    3: `mix(c, tc${i}, blend${i})`,
    4: `c * tc${i}`,
    5: `tc${i}`,
    7: clamped(`c + tc${i}`),
    8: clamped(`c - tc${i}`),
  };
  return ways[colorOp] ?? "c";
}

/**
 * The codes differ from those for colour: 3 multiplies here but blends there.
 */
function mixedAlpha({ i, alphaOp }: DrawnLayer): string {
  const ways: Record<number, string> = {
    1: `mix(a, ta${i}, ta${i})`,
    2: `mix(a, ta${i}, blend${i})`,
    3: `a * ta${i}`,
    4: `ta${i}`,
    6: clamped(`a + ta${i}`),
    7: clamped(`a - ta${i}`),
  };
  return ways[alphaOp] ?? "a";
}

/** A layer that also names one of the `earlier` passes has had its say on the alpha there. */
const pass = (layers: DrawnLayer[], bits: number, earlier = 0): string =>
  layers
    .filter(({ lightmap }) => lightmap & bits)
    .map(
      (layer) => `c = ${mixedColour(layer)};${layer.lightmap & earlier ? "" : ` a = ${mixedAlpha(layer)};`}`,
    )
    .join("\n");

const emboss = ({ i }: DrawnLayer): string =>
  `c = ${clamped(`c + (texture2D(map${i}, at${i}).rgb - texture2D(map${i}, at${i} + shift).rgb) * light`)};`;

/** What a pixel's alpha, counted from 0 to 255, must be for it to be drawn; null where all are. */
function alphaTest({ pe, xlu, zUpdate }: Material): string | null {
  // A clear pixel that wrote its depth would hide what is drawn behind it later; a material that
  // writes none needs no test.
  if (!pe) return xlu && zUpdate ? "level > 0" : null;
  const { alphaCompare0, alphaCompare1, alphaOp } = pe;
  const joined = ["&&", "||", "^^", "=="][alphaOp] ?? "&&";
  // The shortcut is for `&&` only: under `^^`, two tests that both pass fail together, and nothing
  // is drawn.
  if (alphaCompare0 >= ALWAYS && alphaCompare1 >= ALWAYS && joined === "&&") return null;
  const compare = (code: number, reference: number) => {
    if (code === 0 || code >= ALWAYS) return String(code !== 0);
    return `(level ${["<", "==", "<=", ">", "!=", ">="][code - 1]} ${reference})`;
  };
  return `${compare(alphaCompare0, pe.ref0)} ${joined} ${compare(alphaCompare1, pe.ref1)}`;
}

/**
 * Solid pixels are given an alpha of 1, as a lower one would let the page show through. Blending
 * by one and zero counts as solid because it overwrites what lies below.
 */
function isSolid({ pe, xlu }: Material): boolean {
  if (!pe) return !xlu;
  if (pe.blendType === BLEND_TYPE.blend) return pe.srcFactor === 1 && pe.dstFactor === 0;
  return pe.blendType !== BLEND_TYPE.subtract;
}

/** What the vertices hand to the pixels: type, name, attribute, and whether it is turned into the camera's space. */
type Passed = [type: string, name: string, attribute: string, turned?: boolean];

/**
 * The renderer declares `position`, `normal` and the matrices itself. The other attributes are
 * declared here, and the geometry has to carry them under the same names.
 */
function vertexShader(passed: Passed[]): string {
  return `
    varying vec3 vNormal;
    ${passed.map(([type, name, attribute]) => `attribute ${type} ${attribute}; varying ${type} ${name};`).join("\n")}
    void main() {
      vNormal = normalize(normalMatrix * normal);
      ${passed.map(([, name, attribute, turned]) => `${name} = ${turned ? "normalMatrix * " : ""}${attribute};`).join("\n")}
      gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0);
    }`;
}

const layerUniforms = ({ i, tev }: DrawnLayer): string =>
  `uniform sampler2D map${i}; uniform vec4 xform${i}; uniform float blend${i};` +
  (tev ? ` uniform vec4 k${i}, r${i}a, r${i}b;` : "");

/**
 * Vertex colour and alpha come before the first pass when unlit, but after it, together with the
 * light, when lit. It shows where a layer replaces: with a vertex alpha of 0.5 and a layer's 0.6,
 * the result is 0.6 unlit and 0.3 lit.
 */
function colourSteps(material: Material, layers: DrawnLayer[]): string {
  const { lit, diffuseSource, alphaSource, specular } = material;
  const vertexColour = diffuseSource & FROM_VERTEX ? "painted" : "vec4(1.0)";
  // Routed, while `diffuse` isn't: a shiny filter moves the channels of light and vertex colour,
  // not the material's own.
  const litColour = `routed(${lit ? `vec4(${clamped(`${vertexColour}.rgb * light`)}, 1.0)` : vertexColour}).rgb`;
  const byVertexAlpha = alphaSource & FROM_VERTEX ? "a *= painted.a;" : "";
  // Borrows `c` for the highlight, so that `pass` can mix the specular layers into it, then adds
  // it to the saved colour.
  const highlight = `
    vec3 base = c;
    c = specular;
    ${pass(layers, PASS.specular, PASS.diffuse)}
    c = ${clamped(`base + c * routed(vec4(${clamped("shine")}, 1.0)).rgb`)};`;
  return `
    vec3 c = ${diffuseSource & FROM_MATERIAL ? "diffuse" : "vec3(1.0)"};
    float a = ${alphaSource & FROM_MATERIAL ? "alpha" : "1.0"};
    ${lit ? "" : `c *= ${litColour}; ${byVertexAlpha}`}
    ${pass(layers, PASS.diffuse)}
    ${lit ? `c *= ${litColour}; ${byVertexAlpha}` : ""}
    ${specular ? highlight : ""}
    ${pass(layers, PASS.extra, PASS.diffuse | PASS.specular)}`;
}

export function shaderOf(
  material: Material,
  layers: DrawnLayer[],
  shape: MeshFacts,
  shinyRoute: Quad | null,
) {
  // Reflections and highlights need no coordinates from the mesh. Layers may share a set, which is
  // then passed once.
  const mapped = layers.filter(({ coord }) => coord === COORD.uv);
  const bumps = shape.binormal ? mapped.filter(({ bump }) => bump) : [];
  const passed = [...new Set(mapped.map(({ source }) => source))].map(
    (set): Passed => ["vec2", `vUv${set}`, `hsdUv${set}`],
  );
  if (shape.color) passed.push(["vec4", "vColor", "hsdColor"]);
  if (bumps.length)
    passed.push(["vec3", "vBinormal", "hsdBinormal", true], ["vec3", "vTangent", "hsdTangent", true]);
  // The renderer draws far sides by turning the winding round, so there every pixel says that it faces the front.
  const facing = shape.farSide && !shape.doubleSided ? "-1.0" : "(gl_FrontFacing ? 1.0 : -1.0)";
  const test = alphaTest(material);

  // The order matters: the samples need `n`, the passes need the samples and the clamped `light`,
  // and the bumps come after the shiny scaling. A light behind the surface gives neither light nor
  // shine. The shininess is raised to at least 1, since `pow(0, 0)` is undefined in GLSL. The
  // level is rounded to the nearest step, so an alpha of 0.4 / 255 counts as 0 and one of 1 / 255
  // as 1.
  const fragmentShader = `
    uniform vec3 ambientLight, lightDir[${LIGHTS}], lightColor[${LIGHTS}], diffuse, ambient, specular, shinyScale;
    uniform float alpha, shininess;
    ${layers.map(layerUniforms).join("\n")}
    varying vec3 vNormal;
    ${passed.map(([type, name]) => `varying ${type} ${name};`).join("\n")}
    vec4 routed(vec4 v) { return v.${(shinyRoute ?? [0, 1, 2, 3]).map((channel) => "rgba"[channel & 3]).join("")}; }
    vec3 halfway(int l) { return normalize(lightDir[l] + vec3(0.0, 0.0, 1.0)); }
    void main() {
      vec3 n = normalize(vNormal) * ${facing};
      vec4 painted = ${shape.color ? "vColor" : "vec4(1.0)"};
      vec3 light = ambient * ambientLight;
      vec3 shine = vec3(0.0);
      for (int l = 0; l < ${LIGHTS}; l++) {
        float toward = dot(n, lightDir[l]);
        if (toward > 0.0) {
          light += lightColor[l] * toward;
          shine += lightColor[l] * pow(max(dot(n, halfway(l)), 0.0), max(shininess, 1.0));
        }
      }
      light = ${clamped("light")};
      ${layers.map(sample).join("")}
      ${colourSteps(material, layers)}
      ${shinyRoute ? `c = ${clamped("c * shinyScale")};` : ""}
      ${bumps.length ? "vec2 shift = vec2(dot(lightDir[0], vTangent), dot(lightDir[0], vBinormal));" : ""}
      ${bumps.map(emboss).join("\n")}
      a = ${clamped("a")};
      ${test ? `int level = int(a * 255.0 + 0.5); if (!(${test})) discard;` : ""}
      gl_FragColor = vec4(${clamped("c")}, ${isSolid(material) ? "1.0" : "a"});
    }`;
  return { vertexShader: vertexShader(passed), fragmentShader };
}
