import javascript from "@eslint/js";
import reactHooks from "eslint-plugin-react-hooks";
import globals from "globals";
import typescript from "typescript-eslint";
import { importDirection } from "./tools/lint/import-direction.mjs";
import { standaloneText } from "./tools/lint/standalone-text.mjs";

/** What needs no types. A forgotten await is found by oxlint, whose rules stand in .oxlintrc.json. */
export default typescript.config(
  { ignores: ["**/dist/", "**/node_modules/", "coverage/"] },
  javascript.configs.recommended,
  typescript.configs.recommended,
  {
    plugins: { riziro: { rules: { "import-direction": importDirection, "standalone-text": standaloneText } } },
    rules: {
      "riziro/import-direction": "error",
      "riziro/standalone-text": "error",
      eqeqeq: ["error", "always", { null: "ignore" }],
      "no-restricted-syntax": [
        "error",
        {
          selector: "ImportDeclaration[source.value='zod'] > ImportSpecifier",
          message: 'Only `import * as z from "zod"` keeps what nobody uses out of the bundles.',
        },
        {
          selector:
            ":matches(ObjectExpression > SpreadElement > ObjectExpression, ArrayExpression > SpreadElement > ArrayExpression)",
          message: "What is spread out of a literal can stand there itself.",
        },
      ],
      "@typescript-eslint/no-unused-vars": [
        "error",
        { argsIgnorePattern: "^_", varsIgnorePattern: "^_", caughtErrors: "none" },
      ],
    },
  },
  { files: ["**/*.{js,mjs}"], languageOptions: { globals: globals.node } },
  {
    files: ["docs/plugins/**/*.js"],
    languageOptions: { globals: { ...globals.browser, riziro: "readonly" } },
  },
  { files: ["src/renderer/**/*.{ts,tsx}"], ...reactHooks.configs.flat.recommended },
);
