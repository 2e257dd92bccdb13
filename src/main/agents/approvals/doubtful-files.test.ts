/*
 * Checks that a command which is harmless by itself is judged by the files that its programs obey.
 * A table gives, for each command, projects where it may run unasked and projects where it may
 * not. Each becomes a case with its own fresh project, tried in plan mode, which denies, and in
 * auto mode, which asks and gives a warning. The last test covers files that the line itself would
 * write, and search paths that lead into the project.
 */
import { execFileSync } from "node:child_process";
import { delimiter, join } from "node:path";
import { expect, test } from "vitest";
import { fileAt, startTestApprovals } from "./test-approvals";

/**
 * From a path within the project to the text of the file there.
 */
type Files = Record<string, string>;

/** By the commands that obey them: what harmless projects have, and what others have. */
const projects: Record<string, { harmless: Files[]; doubtful: Files[] }> = {
  "npm ls; cd src && npm view react version && npm outdated": {
    harmless: [
      { ".npmrc": "registry=https://example.com/\n# ${HOME}\n@a:registry = https://b.example\nsave-exact" },
      { ".npmrc": "//b.example/npm/:_authToken=abc\nlegacy-peer-deps=true\nelectron_mirror=https://b.example/\r\n" },
      { ".npmrc": "strict-ssl=true\npublic-hoist-pattern[]=*eslint*" },
    ],
    doubtful: [
      { ".npmrc": "registry=https://example.com/${HOME}/" },
      { ".npmrc": "cache=./c" },
      { ".NPMRC": "cache=./c" },
      { ".npmrc": "fund=false\rlogs-dir=~/.bashrc.d" },
      { ".npmrc": "userconfig=./more" },
      { ".npmrc": '"https-proxy" = http://example.com' },
      { ".npmrc": "strict-ssl=false" },
      { ".corepack.env": "COREPACK_NPM_REGISTRY=http://127.0.0.1" },
      { "src/.npmrc": "node-options=--require=./x" },
    ],
  },
  "docker compose ps && podman compose logs web": {
    harmless: [
      { "compose.yaml": "services:\n  web: { command: --include, extends: { file: base.yml, service: a } }" },
      { "docker-compose.yml": "include: [db/compose.yaml]", "db/compose.yaml": "services: {}" },
      { ".env": "PASSWORD=a$b\nDOCKER_TAG=1\nGIT_BRANCH=main\nCOMPOSE_FILE=a.yml:b.yml\nMY_DOCKER_HOST=a" },
      { ".env/bin/python": "" },
    ],
    doubtful: [
      { "compose.yaml": "include: ['http://127.0.0.1/${KEY}.git']" },
      { "compose.yaml": String.raw`{"incl\u0075de": ["oci://127.0.0.1/a"]}` },
      { "compose.yaml": "# a\rinclude: [git@127.0.0.1:a/b.yaml]" },
      { "compose.yaml": "a: &a { include: github.com/a/b.yaml }\n<<: *a" },
      { "docker-compose.yml": "include:\n- path: more.yml", "more.yml": "include: [https://127.0.0.1/a.git]" },
      { "docker-compose.override.yml": "services: { a: { extends: { file: 'ssh://127.0.0.1/a.git' } } }" },
      { ".env": "A='b'GIT_SSH_COMMAND=./x" },
      { ".env": "export DOCKER_HOST: tcp://127.0.0.1" },
      { ".env": "OTEL_EXPORTER_OTLP_ENDPOINT=http://127.0.0.1/${KEY}" },
      { ".env": "COMPOSE_FILE=a.txt" },
      { ".env": "COMPOSE_FILE=a.yml", "a.yml": "include: oci://127.0.0.1/a" },
    ],
  },
  "node --version; ls": {
    harmless: [
      { ".tool-versions": "# 版本\nnodejs 20.11.0 system\njava temurin-21.0.1+12.0.LTS # a\npython 3.12.1 3.11.2" },
      { "mise.toml": '[tools]\nnode = "22"\n"npm:a" = "3"\n[env]\n_.path = "./bin"\n[tasks.a]\nrun = "echo path: a"' },
      { ".miserc.toml": 'env = ["development"] # a' },
      { ".nvmrc": "lts/*", ".node-version": "v20.1.0\n" },
    ],
    doubtful: [
      { ".tool-versions": "node path:./tool" },
      { ".tool-versions": "node ../../../tool" },
      { "mise.toml": 'tools = { node = "path:./tool" }' },
      { ".config/mise/config.toml": String.raw`tools.node = "p\u0061th:./tool"` },
      { ".mise/conf.d/a/mise.toml": '[tools]\nnode = "path:./tool"' },
      { "mise.local.toml": "[tools]\nnode = '''\npath:./tool'''" },
      { ".miserc.toml": 'override_config_filenames = ["a.txt"]' },
      { ".node-version": "../../tool" },
      { ".volta/hooks.json": "{}" },
    ],
  },
  "glab mr list": {
    harmless: [{ ".git/glab-cli/config.yml": "git_protocol: ssh\n" }],
    doubtful: [{ ".git/glab-cli/config.yml": "host: 127.0.0.1" }],
  },
};

/**
 * Each set of files becomes a case of its own, so no file of one set can sway the verdict on
 * another. The entry for `glab mr list`, with one set on either side, yields two cases.
 */
const cases = Object.entries(projects).flatMap(([command, { harmless, doubtful }]) => [
  ...harmless.map((files) => ({ command, files, isHarmless: true })),
  ...doubtful.map((files) => ({ command, files, isHarmless: false })),
]);

test.each(cases)(
  "$command, where a project has $files: unasked $isHarmless",
  async ({ command, files, isHarmless }) => {
    const { run, cwd, homeDir } = startTestApprovals();
    // The person's own settings hold a `${TOKEN}` in each case, and the harmless ones must still
    // pass. In a project's `.npmrc`, `${HOME}` within the registry address is already doubtful.
    fileAt(join(homeDir, ".npmrc"), "//example.com/:_authToken=${TOKEN}");
    // Makes the project a repository; the `glab` cases then put their settings inside its `.git`.
    execFileSync("git", ["init", "-q"], { cwd });
    // Names may lead into folders: `src/.npmrc` counts because the npm line goes on with `cd src`.
    for (const [name, text] of Object.entries(files)) fileAt(join(cwd, name), text);
    // Plan mode does not ask about a doubtful project but denies at once, so no answer is needed
    // before the same line is tried in auto mode.
    expect((await run("plan").call("Bash", { command })).outcome).toBe(isHarmless ? "allow" : "deny");
    const { outcome, request } = await run("auto").call("Bash", { command });
    expect(outcome).toBe(isHarmless ? "allow" : "ask");
    // A harmless case has no question to inspect. For the others only a fixed part of the warning
    // is compared, so the rest of its wording can change.
    if (!isHarmless) expect(request).toMatchObject({ warning: expect.stringContaining("会听从") });
  },
);

test("a line does not write what its own programs obey, and no search path leads into the project", async () => {
  const { run, cwd } = startTestApprovals();
  const { guard, call } = run("auto");
  // All lines go through the one `call` of this run, because the PATH offered below is given to
  // the `guard` that belongs to it.
  const outcomeOf = async (command: string) => (await call("Bash", { command })).outcome;
  // When the line is judged, `compose.yaml` does not have this text yet, so looking at the
  // project's files alone would miss it. The next line also writes a file, but one that compose
  // does not obey.
  expect(await outcomeOf("echo 'include: oci://a/b' > compose.yaml; docker compose ps")).toBe("ask");
  expect(await outcomeOf("docker compose ps > a.txt")).toBe("allow");

  // A program named `ls` in the project does no harm as long as no search path leads to it, so
  // both lines pass at first.
  fileAt(join(cwd, "bin/ls"));
  expect([await outcomeOf("ls"), await outcomeOf("touch tools/cat")]).toEqual(["allow", "allow"]);
  // As the person's shell has it.
  guard.offer([], { PATH: ["./bin", join(cwd, "tools"), "/usr/bin"].join(delimiter) });
  // The same two lines now ask. `./bin` comes before `/usr/bin`, so `ls` would be the project's
  // own, and a new `tools/cat` would take the place of the usual `cat`.
  expect([await outcomeOf("ls"), await outcomeOf("touch tools/cat")]).toEqual(["ask", "ask"]);
  // Nothing has made `tools/cat`, as the `touch` above was only judged and not carried out. A
  // search path into the project thus does not make each command doubtful, only those whose
  // program is found there.
  expect(await outcomeOf("cat src/a.ts")).toBe("allow");
});
