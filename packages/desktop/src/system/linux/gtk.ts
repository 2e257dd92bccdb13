/** Dialogs of GTK itself, for the many desktops without a program for them. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { standalone } from "@riziro/shared";
import type * as Koffi from "koffi";
import { environmentToShow } from "../../processes";
import { runInOwnProcess } from "../own-process";

const LIBRARY = "libgtk-3.so.0";
/**
 * A library outside these folders counts as not installed, even if the loader could find it by
 * name.
 */
const FOLDERS = ["/usr/lib64", "/usr/lib", "/usr/lib/x86_64-linux-gnu", "/usr/lib/aarch64-linux-gnu"];

export interface GtkRequest {
  kind: "open" | "save" | "folder" | "info" | "warning" | "error";
  title: string;
  buttons: readonly string[];
  /**
   * Index into buttons. In file dialogs this is the button that confirms the choice.
   */
  defaultButton: number;
  text?: string;
  folder?: string | undefined;
  fileName?: string | undefined;
  multiple?: boolean | undefined;
  filters?: { name: string; patterns: string[] }[];
}

interface GtkAnswer {
  /** Negative when the window was closed. */
  button: number;
  /**
   * Empty unless a file dialog was confirmed.
   */
  paths: string[];
}

export const hasGtk = (): boolean => FOLDERS.some((folder) => existsSync(join(folder, LIBRARY)));

/** Undefined when the dialog could not be shown. */
export async function askWithGtk(request: GtkRequest, signal?: AbortSignal): Promise<GtkAnswer | undefined> {
  // The dialog runs in a process of its own because gtk_dialog_run blocks until the person
  // answers, which would halt the host. The answer comes back as JSON on the output.
  const program = { tools: openLibrary, answer: show, request };
  const { exitCode, stdout, stderr, interruption } = await runInOwnProcess(program, {
    env: await environmentToShow(),
    ...(signal && { signal }),
  });
  // An interrupted dialog answers like a closed window, so callers treat it as cancelled.
  if (interruption) return { button: -1, paths: [] };
  if (exitCode === 0) return JSON.parse(stdout) as GtkAnswer;
  console.warn("[桌面] GTK 对话框无法显示:", stderr.trim().split("\n").slice(-12).join("\n"));
  return undefined;
}

/**
 * This and show run in the other process and use only their parameters and own variables, which is
 * why the library's name is written out again here.
 */
const openLibrary = standalone(function openLibrary(koffi: typeof Koffi) {
  const gtk = koffi.load("libgtk-3.so.0");
  // The declaration is a C prototype that tells koffi how to convert the values. Functions of glib
  // and libc are found through the same handle, since the lookup includes the libraries that GTK
  // depends on.
  return (declaration: string, ...values: unknown[]): unknown => gtk.func(declaration)(...values);
});

const show = standalone(function show(call: ReturnType<typeof openLibrary>, request: GtkRequest): GtkAnswer {
  // PR_SET_PDEATHSIG: the dialog does not outlive the host.
  call("int prctl(int, unsigned long)", 1, 9);
  call("void g_set_prgname(str)", "Riziro");
  if (!call("int gtk_init_check(void *, void *)", null, null)) throw new Error("no display");

  const { kind, title, folder, fileName } = request;
  // The position is also GTK's number for the action: open 0, save 1, folder 2. Message kinds give
  // -1.
  const action = ["open", "save", "folder"].indexOf(kind);
  let dialog: unknown;
  if (action < 0) {
    // The position is GTK's message type, so "question" must stay in the list although no request
    // has that kind: without it "error" would be 2 instead of 3.
    const type = ["info", "warning", "question", "error"].indexOf(kind);
    // GTK reads this parameter as a printf format, so the title goes in as the argument of "%s"
    // and may contain percent signs. The "str" before it names the argument's type for koffi.
    dialog = call(
      "void *gtk_message_dialog_new(void *, int, int, int, str, ...)",
      null,
      0,
      type,
      0,
      "%s",
      "str",
      title,
    );
    call("void gtk_message_dialog_format_secondary_text(void *, str, ...)", dialog, "%s", "str", request.text);
  } else {
    dialog = call("void *gtk_file_chooser_dialog_new(str, void *, int, void *)", title, null, action, null);
    call("void gtk_file_chooser_set_select_multiple(void *, int)", dialog, request.multiple ? 1 : 0);
    call("void gtk_file_chooser_set_do_overwrite_confirmation(void *, int)", dialog, 1);
    if (folder) call("int gtk_file_chooser_set_current_folder(void *, str)", dialog, folder);
    if (fileName) call("void gtk_file_chooser_set_current_name(void *, str)", dialog, fileName);
    for (const { name, patterns } of request.filters ?? []) {
      const filter = call("void *gtk_file_filter_new()");
      call("void gtk_file_filter_set_name(void *, str)", filter, name);
      for (const pattern of patterns) call("void gtk_file_filter_add_pattern(void *, str)", filter, pattern);
      call("void gtk_file_chooser_add_filter(void *, void *)", dialog, filter);
    }
  }

  // A chooser acts only on GTK_RESPONSE_ACCEPT.
  const accept = -3;
  for (const [index, label] of request.buttons.entries()) {
    // With 替换 and 取消 and default 1, 替换 answers 0 and 取消 answers -3, which the last line turns back
    // into 1. GTK's own answers, such as -4 for a closed window, are negative and cannot be
    // mistaken for an index.
    const response = index === request.defaultButton ? accept : index;
    // GTK takes a single underscore as the mark of a shortcut letter; a doubled one is shown as an
    // underscore.
    call("void *gtk_dialog_add_button(void *, str, int)", dialog, label.replaceAll("_", "__"), response);
  }
  call("void gtk_dialog_set_default_response(void *, int)", dialog, accept);
  // The dialog is no child of the browser's window, and would get lost behind it.
  call("void gtk_window_set_keep_above(void *, int)", dialog, 1);
  call("void gtk_window_set_position(void *, int)", dialog, 1);
  const response = call("int gtk_dialog_run(void *)", dialog) as number;
  if (response !== accept) return { button: response, paths: [] };

  // A null pointer is an empty list in glib, so a message gets length 0 and no paths.
  const chosen = action < 0 ? null : call("void *gtk_file_chooser_get_filenames(void *)", dialog);
  const paths = Array.from(
    { length: call("uint g_slist_length(void *)", chosen) as number },
    (_, index) => call("str g_slist_nth_data(void *, uint)", chosen, index) as string,
  );
  return { button: request.defaultButton, paths };
});
