import type { CoreResourceScope } from "../core-target/scope";
import type { MessageCatalog, MessageName } from "./catalog";
import type { MessageRow, Sender } from "./row";

type Release = () => void;

type FunctionOf<R extends MessageRow> = R["kind"] extends "request"
  ? (...args: R["types"]["parameters"]) => Promise<R["types"]["answer"]>
  : R["kind"] extends "notice"
    ? (...args: R["types"]["parameters"]) => void
    : R["kind"] extends "sync"
      ? (...args: R["types"]["parameters"]) => R["types"]["answer"]
      : (
          callback: (
            ...payload: R["types"]["arguments"]
          ) => R["kind"] extends "window-request" ? R["types"]["answer"] | Promise<R["types"]["answer"]> : void,
        ) => Release;

type NameFrom<From extends Sender> = {
  [Name in MessageName]: MessageCatalog[Name]["sender"] extends From ? Name : never;
}[MessageName];

/** Every operation that is nothing but its message, under its dotted name. */
type MessageOperations<From extends Sender = "app"> = {
  [Name in NameFrom<From> as MessageCatalog[Name]["types"]["names"]]: FunctionOf<MessageCatalog[Name]>;
} & {
  [Name in NameFrom<From> as MessageCatalog[Name]["types"]["scopedAtNames"]]: (
    ...args: [...MessageCatalog[Name]["types"]["parameters"], expected?: CoreResourceScope | null]
  ) => Promise<MessageCatalog[Name]["types"]["answer"]>;
};

/** Dotted names become nested groups. */
type Nested<Flat> = {
  [Name in keyof Flat as Name extends `${string}.${string}` ? never : Name]: Flat[Name];
} & {
  [
    Group in keyof Flat as Group extends `${infer Head}.${string}` ? Head : never
  ]: Group extends `${infer Head}.${string}`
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
export type DesktopApi = Nested<MessageOperations<"app" | "any-page">> & LocalOperations;

/** The operations of the page that renders previews for agents. */
export type AgentPreviewApi = MessageOperations<"agent-preview">;
