import { createRequire } from "node:module";
import type * as Koffi from "koffi";

interface SystemFunction {
  (...values: unknown[]): number;
  /** For what may take a while: a virus scanner can hold a call until the person has answered it. */
  inThread(...values: unknown[]): Promise<number>;
}

function load(library: string): Koffi.LibraryHandle {
  let koffi: typeof Koffi;
  try {
    koffi = createRequire(import.meta.url)("koffi") as typeof Koffi;
  } catch (cause) {
    // Some companies let only signed libraries in.
    throw new Error("Windows 没有让 Riziro 载入它的组件 koffi.node。请让管理员放行 Riziro 的安装文件夹", { cause });
  }
  return koffi.load(library);
}

/** Functions of a library of Windows, by their declarations in C. Loaded when one is first called. */
export function systemFunctions<Name extends string>(
  library: string,
  declarations: Readonly<Record<Name, string>>,
): Readonly<Record<Name, SystemFunction>> {
  let loaded: Koffi.LibraryHandle | undefined;
  function create(declaration: string): SystemFunction {
    // Each declared function costs memory that is never given back.
    let known: Koffi.KoffiFunc<(...values: unknown[]) => number> | undefined;
    const found = () => (known ??= (loaded ??= load(library)).func(declaration));
    return Object.assign((...values: unknown[]) => found()(...values), {
      inThread: (...values: unknown[]) =>
        new Promise<number>((resolve, reject) => {
          found().async(...values, (error: Error | null, result: number) => (error ? reject(error) : resolve(result)));
        }),
    });
  }
  const functions = Object.entries<string>(declarations).map(([name, declaration]) => [name, create(declaration)]);
  return Object.fromEntries(functions) as Record<Name, SystemFunction>;
}
