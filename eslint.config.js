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
  {
    // A forgotten await loses errors and order; the other rules that need types cost more time than they find.
    files: ["packages/*/src/**/*.ts", "src/**/*.{ts,tsx}", "e2e/**/*.ts", "bench/**/*.ts"],
    languageOptions: {
      parserOptions: {
        project: ["tsconfig.host.json", "tsconfig.page.json", "tsconfig.tools.json"],
        tsconfigRootDir: import.meta.dirname,
      },
    },
    rules: {
      "@typescript-eslint/no-floating-promises": "error",
      "@typescript-eslint/no-misused-promises": "error",
    },
  },
  { files: ["src/renderer/**/*.{ts,tsx}"], ...reactHooks.configs.flat.recommended },
);
