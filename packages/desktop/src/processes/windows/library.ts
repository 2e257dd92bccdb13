import { createRequire } from "node:module";
import type * as Koffi from "koffi";

type Call = (...values: unknown[]) => number;

const load = (library: string) => (createRequire(import.meta.url)("koffi") as typeof Koffi).load(library);

/** Functions of a library of Windows, by their declarations in C. Loaded when one is first called. */
export function systemFunctions<Name extends string>(
  library: string,
  declarations: Readonly<Record<Name, string>>,
): Readonly<Record<Name, Call>> {
  let loaded: Koffi.LibraryHandle | undefined;
  const functions = {} as Record<Name, Call>;
  for (const name of Object.keys(declarations) as Name[]) {
    functions[name] = (...values) => {
      loaded ??= load(library);
      functions[name] = loaded.func(declarations[name]);
      return functions[name](...values);
    };
  }
  return functions;
}
