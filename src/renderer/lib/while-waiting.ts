import { toast } from "./toast";

const UNNOTICED_MS = 500;

/** Tells what is waited for, when that takes so long that somebody would wonder. */
export async function whileWaiting<Answer>(text: string, work: Promise<Answer>): Promise<Answer> {
  const id = crypto.randomUUID();
  const notice = setTimeout(() => toast.loading(text, { id }), UNNOTICED_MS);
  try {
    return await work;
  } finally {
    clearTimeout(notice);
    toast.dismiss(id);
  }
}
