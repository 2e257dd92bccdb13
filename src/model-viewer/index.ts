/**
 * Draws the three-dimensional model that the host serves beside this page. Its libraries read whatever a file says, so
 * they run here, in a page of the file's own that reaches nothing and can only hold up itself.
 */
import {
  Box3,
  type BufferGeometry,
  DirectionalLight,
  Group,
  HemisphereLight,
  LoadingManager,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  PerspectiveCamera,
  Points,
  PointsMaterial,
  Scene,
  Sphere,
  Vector3,
  WebGLRenderer,
} from "three";
import { OrbitControls } from "three/addons/controls/OrbitControls.js";
import { ThreeMFLoader } from "three/addons/loaders/3MFLoader.js";
import { PLYLoader } from "three/addons/loaders/PLYLoader.js";
import { STLLoader } from "three/addons/loaders/STLLoader.js";
import { USDLoader } from "three/addons/loaders/USDLoader.js";

/**
 * A class of its own lets the catch at the end tell missing WebGL from a file that cannot be
 * shown. It carries no message, as only its type is asked for.
 */
class UnavailableError extends Error {}

const COLOUR = 0x8fa6c4;
const manager = new LoadingManager();
// Pictures that stand in the file itself.
manager.setURLModifier((url) => (/^(blob|data):/.test(url) ? url : "data:,"));

function surfaceOf(geometry: BufferGeometry): Object3D {
  // Many programs write zeros for them, which would leave it black.
  geometry.computeVertexNormals();
  // The material multiplies its own colour with the vertex colours, so it has to be white for
  // those of the file to show unchanged.
  const vertexColors = geometry.hasAttribute("color");
  return new Mesh(
    geometry,
    new MeshStandardMaterial({ color: vertexColors ? 0xffffff : COLOUR, vertexColors, roughness: 0.7, side: 2 }),
  );
}

/** What printers build stands on its third axis. */
function upright(model: Object3D): Object3D {
  // A quarter turn back about x takes +z to +y, which is up for the camera.
  model.rotation.x = -Math.PI / 2;
  return new Group().add(model);
}

/**
 * A format other than stl, 3mf or one that begins with usd, also an empty one, is read as PLY.
 * What a parser throws ends in the catch at the bottom.
 */
function readModel(format: string, bytes: ArrayBuffer): Object3D {
  if (format === "stl") return upright(surfaceOf(new STLLoader().parse(bytes)));
  if (format === "3mf") return upright(new ThreeMFLoader(manager).parse(bytes));
  if (format.startsWith("usd")) return new USDLoader(manager).parse(bytes);
  const geometry = new PLYLoader().parse(bytes);
  // Without an index the PLY names no faces, so its vertices are drawn as points, which keep their
  // size on screen at every distance.
  if (geometry.index) return surfaceOf(geometry);
  const vertexColors = geometry.hasAttribute("color");
  const look = { color: vertexColors ? 0xffffff : COLOUR, vertexColors, size: 2, sizeAttenuation: false };
  return new Points(geometry, new PointsMaterial(look));
}

function show(model: Object3D): void {
  const renderer = new WebGLRenderer({ antialias: true, alpha: true });
  const canvas = renderer.domElement;
  const { center, radius } = new Box3().setFromObject(model).getBoundingSphere(new Sphere());
  // An empty box gives a negative radius, and broken coordinates can give NaN; the test is written
  // this way round to refuse both.
  if (!(radius > 0)) throw new Error("empty");
  model.position.sub(center);

  const camera = new PerspectiveCamera(35, 1, radius / 100, radius * 100);
  const light = new DirectionalLight(0xffffff, 2);
  light.position.set(-1, 1, 1);
  camera.add(light);
  const scene = new Scene().add(model, camera, new HemisphereLight(0xffffff, 0x8090a0, 1.6));

  // No loop runs, so whatever alters the picture has to call this, as the controls, a resize and
  // the manager's finished loads do.
  const draw = () => renderer.render(scene, camera);
  const controls = new OrbitControls(camera, canvas);
  controls.addEventListener("change", draw);
  controls.listenToKeyEvents(canvas);
  function fit(): void {
    renderer.setPixelRatio(devicePixelRatio);
    renderer.setSize(innerWidth, innerHeight);
    camera.aspect = innerWidth / innerHeight;
    camera.updateProjectionMatrix();
    draw();
  }
  function showWhole(): void {
    // fov is the full vertical angle in degrees, so PI / 360 gives half of it in radians. At 35
    // degrees in a wide window the camera stands 1.1 / 0.315, about 3.5 radii, away; at an aspect
    // of 0.5 it is 7, so that the width fits too.
    const angle = Math.min(1, camera.aspect) * Math.tan((camera.fov * Math.PI) / 360);
    camera.position.copy(new Vector3(0.8, 0.55, 1).setLength((radius * 1.1) / angle));
    controls.target.set(0, 0, 0);
    controls.update();
  }
  addEventListener("resize", fit);
  manager.onLoad = draw;
  canvas.addEventListener("dblclick", showWhole);
  canvas.tabIndex = 0;
  canvas.setAttribute("role", "img");
  canvas.setAttribute("aria-label", "三维模型");
  document.querySelector("main")!.replaceChildren(canvas);
  // Has to come before showWhole, which reads the aspect that is set here.
  fit();
  showWhole();
  document.querySelector("footer")!.hidden = false;
}

const format = new URLSearchParams(location.search).get("model") ?? "";
const say = (words: string) => (document.querySelector("main")!.textContent = words);
try {
  // Where the graphics card is missing or has failed, browsers draw no space.
  if (!document.createElement("canvas").getContext("webgl2")) throw new UnavailableError();
  const answer = await fetch(location.pathname);
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
  show(readModel(format, await answer.arrayBuffer()));
} catch (error) {
  console.error(error);
  if (error instanceof UnavailableError) say("这台电脑的浏览器没有启用图形加速，画不出三维模型。");
  else say("无法显示这个模型：文件已损坏，或用了不支持的写法。");
}
