import type { LocalOperations } from "@riziro/shared/messages";

/** What the bridge answers without a message of the catalog. */
export function createLocalOperations(
  platformInfo: ReturnType<LocalOperations["getPlatformInfo"]>,
  filePath: (key: string) => Promise<string>,
): LocalOperations {
  let lastFile = 0;

  return {
    getPlatformInfo: () => ({ ...platformInfo }),

    async getPathForFile(file) {
      if (!(file instanceof File)) throw new TypeError("只能查询文件的路径");
      // A page never learns the path of a file, but the host can ask the browser for it. So it must find the file.
      const key = `riziroFile${++lastFile}`;
      Object.defineProperty(window, key, { value: file, configurable: true });
      try {
        return await filePath(key);
      } finally {
        Reflect.deleteProperty(window, key);
      }
    },

    onWindowResize(callback) {
      const listener = () => callback();
      window.addEventListener("resize", listener);
      return () => window.removeEventListener("resize", listener);
    },
  };
}
