/**
 * The houses of the project and who may import whom. Imports point one way, so that each house can be read, tested
 * and replaced without the ones above it:
 *
 *   packages/* <- src/main/<area>/<feature> <- src/main/wiring, src/main/app.ts
 *   packages/shared <- src/bridge <- src/renderer
 *
 * Packages and the rooms of the pages have floors of their own, below.
 */
import path from "node:path";

/** The house of a file or folder, from its path within the project. */
function houseOf(projectPath) {
  const [first, second, third, fourth = ""] = projectPath.split("/");
  if (first === "packages" && second) return { kind: lowest.includes(second) ? second : "package", name: second };
  if (first !== "src") return { kind: first, name: first };
  if (second !== "main") return { kind: second, name: second };
  const isFeature = third && !["app", "wiring", "stories"].includes(third) && path.extname(third) === "";
  return isFeature ? { kind: "feature", name: fourth, area: third } : { kind: "composition", name: "main" };
}

/** These two stand below pages as well. */
const lowest = ["plugin-api", "shared"];
const isPackage = ({ kind }) => kind === "package" || lowest.includes(kind);

/** The packages, from the cellar up. One imports only from floors below its own. */
const packageFloors = [
  ["plugin-api"],
  ["shared"],
  ["desktop", "project-core"],
  ["storage", "agent-core", "model-client"],
  ["documents", "agent-provider-pi"],
];
const packageFloorOf = ({ name }) => packageFloors.findIndex((names) => names.includes(name));

const mayImport = {
  "plugin-api": [],
  shared: [],
  package: [],
  feature: ["shared", "package"],
  composition: ["shared", "package", "feature"],
  utility: ["shared", "package"],
  bridge: ["shared"],
  renderer: ["shared", "bridge", "shipped"],
  "plugin-bridge": ["plugin-api", "shared"],
};

/** Undefined when the import is fine, otherwise what is wrong and what to do instead. */
function importFault(from, to) {
  if (from.kind === to.kind && from.name === to.name) return undefined;
  if (isPackage(from) && isPackage(to)) {
    if (packageFloorOf(to) < packageFloorOf(from)) return undefined;
    return `"${from.name}" does not stand above "${to.name}". Move the rule down, let the caller pass the value in, or give a new package its floor in this rule.`;
  }
  const allowed = mayImport[from.kind];
  if (!allowed || allowed.includes(to.kind)) return undefined;
  if (from.kind === "feature" && to.kind === "feature") {
    return `Features do not import each other. Give "${from.name}" a port (a function in its create call) and connect it with "${to.name}" in src/main/wiring.`;
  }
  if (from.kind === "renderer" || from.kind === "bridge") {
    return `Code of a page imports nothing of the host. Move what both need to packages/shared, or ask the host through desktopAPI.`;
  }
  return `"${from.name}" lies below "${to.name}" and must not import it. Let the caller pass in what is needed, or move it to the lower one.`;
}

/** The rooms of the pages, from the cellar up. A room imports only from floors below its own. */
const floors = [
  ["lib"],
  ["ui", "state"],
  ["controls"],
  ["attachments", "goals", "web-view"],
  ["timeline"],
  ["markdown-editor"],
  ["conversation", "settings", "views"],
  ["conversation/chat", "conversation/agent"],
  ["shell"],
];

function roomOf(projectPath) {
  for (const [floor, rooms] of [...floors.entries()].reverse()) {
    const name = rooms.find((room) => `${projectPath}/`.startsWith(`src/renderer/${room}/`));
    if (name) return { name, floor };
  }
}

function floorFault(file, target) {
  const [from, to] = [roomOf(file), roomOf(target)];
  if (!from || from.name === to?.name || !target.startsWith("src/renderer/")) return undefined;
  if (!to) return path.extname(target) ? undefined : `"${target}" stands on no floor. Give it one in this rule.`;
  // Chat and Agent stand on what their own room shares, not on its neighbours.
  const isBelow = to.floor < from.floor && !(from.name.includes("/") && ["settings", "views"].includes(to.name));
  if (isBelow) return undefined;
  return `"${from.name}" does not stand above "${to.name}". Move what both need down: to "state" if it is state, to "controls" if it shows some.`;
}

export const importDirection = {
  meta: { type: "problem", schema: [], messages: { fault: "{{ fault }}" } },
  create(context) {
    const file = path.relative(context.cwd, context.filename).replaceAll(path.sep, "/");
    const from = houseOf(file);
    const isTest = /\.test\.|\/test-[^/]*$|\/testing\//.test(file);

    function check(source) {
      if (typeof source?.value !== "string") return;
      const to = houseOfImport(file, source.value);
      // Tests meet the same loopback peers as people do, and join features as the wiring does.
      if (!to || (isTest && (to.kind === "tools" || (to.kind === "feature" && from.kind === "feature")))) return;
      const target = path.posix.join(path.posix.dirname(file), source.value);
      // A port may be typed with a piece of another feature's face.
      const isFace = from.kind === "feature" && to.kind === "feature" && target === `src/main/${to.area}/${to.name}`;
      if (isFace && source.parent.importKind === "type") return;
      const isOtherPackage = isPackage(to) && to.name !== from.name;
      const fault =
        importFault(from, to) ??
        floorFault(file, source.value.startsWith(".") ? target : "") ??
        (isOtherPackage && source.value.startsWith(".") ? `Import packages by name: "@riziro/${to.name}".` : undefined);
      if (fault) context.report({ node: source, messageId: "fault", data: { fault } });
    }

    return {
      ImportDeclaration: (node) => check(node.source),
      ExportNamedDeclaration: (node) => check(node.source),
      ExportAllDeclaration: (node) => check(node.source),
      ImportExpression: (node) => check(node.source),
      TSImportType: (node) => check(node.source ?? node.argument?.literal),
    };
  },
};

function houseOfImport(file, specifier) {
  const [, packageName] = specifier.match(/^@riziro\/([^/]+)/) ?? [];
  if (packageName) return houseOf(`packages/${packageName}`);
  // The version. Packages get it handed in: a bundler that follows no links finds nothing outside their folders.
  if (specifier.endsWith("/package.json") && !isPackage(houseOf(file))) return undefined;
  return specifier.startsWith(".") ? houseOf(path.posix.join(path.posix.dirname(file), specifier)) : undefined;
}
