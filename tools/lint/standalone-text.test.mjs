/*
 * Tests the standalone-text rule with a function that names only its own things and globals, and
 * with three that break it: a captured import, a captured default value and a function passed by
 * name.
 */
import { RuleTester } from "eslint";
import { afterAll, describe, it } from "vitest";
import { standaloneText } from "./standalone-text.mjs";

Object.assign(RuleTester, { afterAll, describe, it });

// Declaring `parent` gives it a variable without a definition, which the rule lets pass.
new RuleTester({ languageOptions: { globals: { parent: "readonly" } } }).run("standalone-text", standaloneText, {
  valid: [
    `import { a } from "./a"; a(); const run = standalone(function again(b) { const c = [b]; parent.post(c, again, JSON); });`,
  ],
  invalid: [
    {
      code: `import { a } from "./a"; const run = standalone((b) => { b(() => a()); });`,
      errors: [{ message: /"a"/ }],
    },
    { code: `const most = 3; standalone((b = most) => b);`, errors: [{ message: /"most"/ }] },
    { code: `function run() {} standalone(run);`, errors: [{ messageId: "literal" }] },
  ],
});
