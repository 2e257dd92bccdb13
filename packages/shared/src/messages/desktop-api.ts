import type { MessageCatalog, MessageName } from "./catalog";
import type { CoreResourceScope } from "../core/scope";

type Row = MessageCatalog[MessageName];
type Release = () => void;

type FunctionOf<R extends Row> = R["kind"] extends "request"
  ? (...args: R["types"]["arguments"]) => Promise<R["types"]["answer"]>
  : R["kind"] extends "notice"
    ? (...args: R["types"]["arguments"]) => void
    : R["kind"] extends "sync"
      ? (...args: R["types"]["arguments"]) => R["types"]["answer"]
      : (
          callback: (
            ...payload: R["types"]["arguments"]
          ) => R["kind"] extends "window-request" ? R["types"]["answer"] | Promise<R["types"]["answer"]> : void,
        ) => Release;

/** Every operation that is nothing but its message, under its dotted name. */
export type MessageOperations = {
  [Name in MessageName as MessageCatalog[Name]["types"]["names"]]: FunctionOf<MessageCatalog[Name]>;
} & {
  [Name in MessageName as MessageCatalog[Name]["types"]["scopedAtNames"]]: (
    ...args: [...MessageCatalog[Name]["types"]["arguments"], expected?: CoreResourceScope | null]
  ) => Promise<MessageCatalog[Name]["types"]["answer"]>;
};

/** Dotted names become nested groups. */
type Nested<Flat> = {
  [Name in keyof Flat as Name extends `${string}.${string}` ? never : Name]: Flat[Name];
} & {
  [Group in keyof Flat as Group extends `${infer Head}.${string}` ? Head : never]: Group extends `${infer Head}.${string}`
    ? Nested<{ [Name in keyof Flat as Name extends `${Head}.${infer Rest}` ? Rest : never]: Flat[Name] }>
    : never;
};

/** Operations that the bridge answers itself. */
export interface LocalOperations {
  getPlatformInfo(): { platform: string; arch: string };
  /** The file-system path of a file that the user dropped or picked. */
  getPathForFile(file: unknown): Promise<string>;
  onWindowResize(callback: () => void): Release;
}

/** The one object through which an app page reaches the host. */
export type DesktopApi = Nested<MessageOperations> & LocalOperations;
