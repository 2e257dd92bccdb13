/** Files of a project that a program obeys whatever its words are, and what in them is known to do no harm. */
export interface ObeyedFiles {
  /** From the folder where the program runs, or from one above it. "*" stands for any part of a name. */
  names: readonly string[];
  /** They lie in git's own folder. */
  inGitFolder?: true;
  /**
   * Further files that this one names, from its own folder. Undefined when something in it is not known to be harmless;
   * without this, nothing is.
   */
  read?(text: string, name: string): readonly string[] | undefined | Promise<readonly string[] | undefined>;
}

const onlyLines = (form: RegExp) => (text: string) =>
  text.split(/[\r\n]+/).every((line) => form.test(line)) ? [] : undefined;

/**
 * Other settings name files to write, folders to empty, programs, and who stands between npm and the server to which a
 * token belongs. A variable could go to any server.
 */
const npmSettings = [
  // Where packages come from, with the tokens of those places.
  String.raw`(@[\w.~-]+:)?registry|//[^\s=$]+:(_authToken|_auth|_password|username|email|always-auth)|always-auth|email|scope`,
  "access|audit|audit-level|before|bin-links|color|commit-hooks|depth|engine-strict|fetch-retr[a-z-]+|fetch-timeout|force",
  "foreground-scripts|fund|heading|ignore-scripts|include|include-workspace-root|init[.-][a-z.-]+|install-(links|strategy)",
  "json|legacy-(bundling|peer-deps)|lockfile-version|loglevel|long|maxsockets|message|min-release-age|offline|omit|optional",
  "package-lock(-only)?|parseable|prefer-(dedupe|offline|online)|production|progress|provenance|replace-registry-host",
  "save(-[a-z]+)*|sign-git-(commit|tag)|strict-peer-deps|tag|tag-version-prefix|unicode|update-notifier|workspaces-update",
  // For other programs; npm only hands them on to scripts.
  "(public-)?hoist(-pattern)?|shamefully-hoist|node-linker|auto-install-peers|strict-peer-dependencies|dedupe-[a-z-]+",
  "(link|prefer|shared|save)-workspace-[a-z]+|resolution-mode|resolve-peers-from-workspace-root|use-node-version",
  "enable-pre-post-scripts|side-effects-cache|ignore-workspace-root-check|package-import-method|(virtual-)?store-dir",
  String.raw`disturl|home|python|runtime|target(_arch)?|build_from_source|[\w-]+_(mirror|cdnurl|host|binary_(site|host|url)|skip_download)`,
].join("|");
const npmLine = new RegExp(
  String.raw`^\s*([;#].*|(${npmSettings})(\[\])?\s*(=(?!.*\$\{).*)?|strict-ssl\s*=\s*true\s*)?$`,
);

export const ofNpm: ObeyedFiles = { names: [".npmrc"], read: onlyLines(npmLine) };

/** It says from where npm itself comes, where that is fetched for each project. */
export const ofCorepack: ObeyedFiles = { names: [".corepack.env"] };
// These run unasked only where they obey nothing of it, or not at all.
export const ofPnpm: ObeyedFiles = { names: [".pnpmfile.cjs", "pnpm-workspace.yaml"] };
export const ofYarn: ObeyedFiles = { names: [".yarnrc", ".yarnrc.yml"] };
export const ofDeno: ObeyedFiles = { names: ["deno.json", "deno.jsonc"] };
export const ofUv: ObeyedFiles = { names: ["uv.toml", "pyproject.toml"] };
export const ofBun: ObeyedFiles = { names: ["bunfig.toml"], read: () => [] };

const chosenVersion = String.raw`((prefix|latest|sub-[\d.]+):)?\w[\w.+~^*-]*(/[\w*][\w.+-]*)?`;
const versionLine = new RegExp(String.raw`^\s*([\w.@:/+-]+([ \t]+${chosenVersion})*)?\s*(#.*)?$`);
/**
 * A folder in the place of a version. Whatever else such a file says, mise only does for those who have told it that they
 * trust the file.
 */
const choosesFolder = /["'][\s\\]*path:|\\[ux]/i;

/** Which further files count; any other setting there can give them other names. */
const otherSettingsLine = /^\s*(env\s*=\s*\[[\w", -]*\]\s*)?(#.*)?$/;

/** Of managers of versions. They can put the project's own program in the place of any that a line names. */
export const ofVersionManagers: ObeyedFiles = {
  names: [
    ".tool-versions",
    ...["", ".", ".config/"].flatMap((start) => [`${start}mise.toml`, `${start}mise.*.toml`]),
    ".rtx.toml",
    ".miserc*.toml",
    ".config/miserc*.toml",
    ...["mise", ".mise", ".config/mise"].flatMap((folder) =>
      ["config.toml", "config.*.toml", "mise.toml", "mise.*.toml", "conf.d/*.toml", "conf.d/*/*.toml"].map(
        (name) => `${folder}/${name}`,
      ),
    ),
  ],
  read(text, name) {
    if (/miserc[^/\\]*$/.test(name)) return onlyLines(otherSettingsLine)(text);
    if (name.endsWith(".toml")) return choosesFolder.test(text) ? undefined : [];
    return onlyLines(versionLine)(text);
  },
};

/** Of those that only stand in front of languages. */
export const ofLanguageManagers: readonly ObeyedFiles[] = [
  {
    names: ["node", "python", "ruby", "java", "go", "php", "perl", "bun", "deno"]
      .map((language) => `.${language}-version`)
      .concat(".nvmrc"),
    read: onlyLines(new RegExp(String.raw`^\s*(${chosenVersion})?\s*(#.*)?$`)),
  },
  { names: [".prototools"], read: onlyLines(/^\s*([\w-]+\s*=\s*"[\w.+~^*-]*"\s*)?(#.*)?$/) },
  // Programs that tell where a version comes from.
  { names: [".volta/hooks.json"] },
];

/** With an address in its place, git or the person's login to a registry would fetch the file. */
const localFile = /^(\.{1,2}\/)*([\p{L}\p{N}_-][\p{L}\p{N}_ -]*\/)*[\p{L}\p{N}_-][\p{L}\p{N}._ -]*\.ya?ml$/u;

/** Of docker's own, these only say how it names and shows things. */
const plainOfCompose =
  "PROJECT_NAME|PROFILES|FILE|BAKE|HTTP_TIMEOUT|PARALLEL_LIMIT|CONVERT_WINDOWS_PATHS|IGNORE_ORPHANS|REMOVE_ORPHANS|" +
  "ANSI|MENU|STATUS_STDOUT|DOCKER_CLI_BUILD";
/** An application's own variables can have any name. These docker heeds, or a program that it starts. */
const heededVariable = new RegExp(
  String.raw`(?<!\w)(${[
    String.raw`COMPOSE_(?!(${plainOfCompose})\b)\w*`,
    String.raw`DOCKER_(HOST|CONTEXT|CONFIG|TLS\w*|CERT_PATH|CLI_\w+|AUTH_CONFIG|CUSTOM_HEADERS)`,
    String.raw`CONTAINER_(HOST|CONNECTION|SSHKEY)|(BUILDX|BUILDKIT|PODMAN|CONTAINERS|LD|DYLD|XDG)_\w+|GODEBUG`,
    String.raw`GIT_(SSH\w*|ASKPASS|EXEC_PATH|PROXY_COMMAND|CONFIG\w*|TEMPLATE_DIR)`,
    String.raw`SSH_(ASKPASS\w*|AUTH_SOCK|SK_\w+|PKCS11\w*)`,
  ].join("|")})\s*([=:]|$)`,
  "im",
);
/** Docker tells there what it does, and "$" can put a variable of the person's into the address. */
const tellsVariable = (text: string) => text.includes("$") && /(?<!\w)OTEL_/i.test(text);

function readVariables(text: string): readonly string[] | undefined {
  if (heededVariable.test(text) || tellsVariable(text)) return undefined;
  const files = [...text.matchAll(/(?<!\w)COMPOSE_FILE\s*[=:](.*)/gi)].flatMap(([, value]) => {
    const list = /^\s*(["']?)([^"'#]*)\1\s*(#.*)?$/.exec(value!)?.[2];
    return list === undefined ? [""] : list.trim().split(/[:;]/);
  });
  return files.every((file) => localFile.test(file)) ? files : undefined;
}

/** Whatever the file includes or extends. */
async function readServices(text: string): Promise<readonly string[] | undefined> {
  // Another way to write any word.
  if (text.includes("!!binary")) return undefined;
  const { parseAllDocuments } = await import("yaml");
  const files: unknown[] = [];
  const collect = (value: unknown): void => {
    if (typeof value === "string") files.push(value);
    else if (Array.isArray(value)) value.forEach(collect);
    else if (typeof value === "object" && value) collect("path" in value ? value.path : undefined);
    else files.push(value);
  };
  // Docker's reader knows more ends of a line.
  const lines = text.replace(/\r\n?|[\u0085\u2028\u2029]/g, "\n");
  for (const document of parseAllDocuments(lines, { merge: true, logLevel: "silent" })) {
    if (document.errors.length > 0) return undefined;
    const { include, services } = (document.toJS() ?? {}) as { include?: unknown; services?: object };
    if (include) collect(include);
    for (const service of Object.values(services ?? {})) {
      const { file } = (service as { extends?: { file?: unknown } } | null)?.extends ?? {};
      if (file) files.push(file);
    }
  }
  return files.every((file) => typeof file === "string" && localFile.test(file)) ? (files as string[]) : undefined;
}

export const ofCompose: ObeyedFiles = {
  names: [
    ".env",
    ...["compose", "docker-compose", "podman-compose", "container-compose"].flatMap((name) =>
      ["", ".override"].flatMap((more) => [`${name}${more}.yaml`, `${name}${more}.yml`]),
    ),
  ],
  read: (text, name) => (name.endsWith(".env") ? readVariables(text) : readServices(text)),
};

const glabLine =
  /^\s*((git_protocol|remote_alias|check_update|display_hyperlinks|no_prompt|glamour_style):[ \w-]*)?(#.*)?$/;

/** Other settings say to which host the person's token goes. */
export const ofGlab: ObeyedFiles = {
  names: ["glab-cli/config.yml", "glab-cli/aliases.yml"],
  inGitFolder: true,
  read: onlyLines(glabLine),
};
