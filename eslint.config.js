import javascript from "@eslint/js";
import reactHooks from "eslint-plugin-react-hooks";
import globals from "globals";
import typescript from "typescript-eslint";
import { importDirection } from "./tools/lint/import-direction.mjs";

export default typescript.config(
  { ignores: ["**/dist/", "**/node_modules/", "coverage/"] },
  javascript.configs.recommended,
  typescript.configs.recommended,
  {
    plugins: { riziro: { rules: { "import-direction": importDirection } } },
    rules: {
      "riziro/import-direction": "error",
      eqeqeq: ["error", "always", { null: "ignore" }],
      "@typescript-eslint/no-unused-vars": [
        "error",
        { argsIgnorePattern: "^_", varsIgnorePattern: "^_", caughtErrors: "none" },
      ],
    },
  },
  { files: ["**/*.{js,mjs}"], languageOptions: { globals: globals.node } },
  withTypes("host", ["packages/*/src/**/*.ts", "src/main/**/*.ts", "src/utility/**/*.ts"]),
  withTypes("page", ["src/bridge/**/*.ts", "src/renderer/**/*.{ts,tsx}"]),
  withTypes("tools", ["e2e/**/*.ts", "bench/**/*.ts"]),
  { files: ["src/renderer/**/*.{ts,tsx}"], ...reactHooks.configs.flat.recommended },
);

/**
 * A forgotten await loses errors and order; the other rules that need types cost more time than they find. Each part has
 * its own types, so that a check of one does not load all of them.
 */
function withTypes(part, files) {
  return {
    files,
    languageOptions: {
      parserOptions: { project: [`tsconfig.${part}.json`], tsconfigRootDir: import.meta.dirname },
    },
    rules: {
      "@typescript-eslint/no-floating-promises": "error",
      "@typescript-eslint/no-misused-promises": "error",
    },
  };
}
