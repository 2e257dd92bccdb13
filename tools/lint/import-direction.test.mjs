/*
 * Runs the import-direction rule over short made-up sources, each a file path paired with the
 * import lines that stand in it. The valid cases must pass without a report, and each invalid one
 * must yield a single report whose text matches its pattern. Between them they cover the packages,
 * the features and wiring of the main process, the layers of the renderer and the end-to-end
 * tests, through plain imports, re-exports and a dynamic `import()`.
 */
import { RuleTester } from "eslint";
import { afterAll, describe, it } from "vitest";
import { importDirection } from "./import-direction.mjs";

// `run` registers its cases through these static functions. They are imported here and not global,
// so they must be set before the first `run`.
Object.assign(RuleTester, { afterAll, describe, it });

/**
 * The path counts as much as the code: from `src/main/application/shell/index.ts`,
 * "../../wiring/base" means `src/main/wiring/base`, while from another folder the same text names
 * another target.
 */
const file = (filename, code) => ({ filename, code });
/**
 * The list holds one error, and RuleTester compares the number too, so a source that is reported
 * twice fails. Give each case one forbidden import.
 */
const fault = (filename, code, message) => ({ filename, code, errors: [{ message }] });

// Valid and invalid cases work as pairs: `conversation/agent` may import the composer but not the
// chat, and a package is reached by its name, not by a path into its `src`.
new RuleTester().run("import-direction", importDirection, {
  valid: [
    file("packages/desktop/src/runtime/index.ts", `import "@riziro/shared/messages"; import "ws"; import "./other";`),
    file(
      "src/main/application/shell/index.ts",
      `import "./quit/quit-passes"; import "@riziro/desktop"; import "node:fs";`,
    ),
    file(
      "src/main/app.ts",
      `import "./application/shell"; export * from "./workplace/sessions/index"; import "@riziro/storage"; import "../../package.json";`,
    ),
    file("src/renderer/shell/app.tsx", `import "../ui/button"; import "@riziro/shared";`),
    file("src/main/models/channels/channels.test.ts", `import "../../../../tools/model-provider";`),
    file("src/main/wiring/chat.ts", `import "../models/chat"; import "../models/attachments/handlers";`),
    file("src/renderer/conversation/agent/view.tsx", `import "../composer/composer"; import "../../timeline";`),
    file("e2e/start.test.ts", `import "../src/main/app"; import "../tools/build/build.mjs";`),
  ],
  invalid: [
    fault(
      "src/main/application/shell/quit/quit.ts",
      `import "../../../workplace/sessions";`,
      /Features do not import each other.*"shell" a port/,
    ),
    fault("src/main/application/shell/index.ts", `import "../../wiring/base";`, /"shell" lies below "main"/),
    fault("src/renderer/state/tabs.ts", `import "../shell/tabs";`, /"state" does not stand above "shell"/),
    fault("src/renderer/state/tabs.ts", `import "../ui/button";`, /"state" does not stand above "ui"/),
    fault("src/renderer/ui/button.tsx", `import "../controls/tool-switch";`, /above "controls"/),
    fault("src/renderer/conversation/composer/a.ts", `import "../chat";`, /above "conversation\/chat"/),
    fault("src/renderer/conversation/agent/a.ts", `import "../chat/state";`, /above "conversation\/chat"/),
    fault("src/renderer/conversation/chat/a.ts", `import "../../settings/dialog";`, /above "settings"/),
    fault("src/main/application/shell/index.ts", `import("../../app");`, /"shell" lies below "main"/),
    fault(
      "packages/shared/src/index.ts",
      `export * from "@riziro/desktop";`,
      /"shared" does not stand above "desktop"/,
    ),
    fault("packages/agent-core/src/a.ts", `import "@riziro/storage/files";`, /above "storage"/),
    fault("packages/agent-core/src/a.ts", `import "../../../package.json";`, /Let the caller pass in/),
    fault("packages/storage/src/index.ts", `import "../../../src/main/application/shell";`, /lies below "shell"/),
    fault("src/renderer/lib/host.ts", `import "@riziro/desktop";`, /ask the host through desktopAPI/),
    fault(
      "src/main/application/shell/index.ts",
      `import "../../../../packages/desktop/src/runtime";`,
      /by name: "@riziro\/desktop"/,
    ),
    fault("src/main/application/shell/index.ts", `import "../../../../e2e/frame/riziro";`, /lies below "e2e"/),
  ],
});
