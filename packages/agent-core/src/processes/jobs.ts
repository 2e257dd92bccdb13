/** Windows shows nobody another process's variables. There a job for each mark tells who carries it. */
import { createJob, type Job } from "@riziro/desktop/processes";

const jobs = new Map<string, Job>();

/** For a program that is started at once. Undefined elsewhere, and where Windows refuses. */
export function jobOf(mark: string): Job | undefined {
  if (process.platform !== "win32") return undefined;
  try {
    const job = jobs.get(mark) ?? createJob();
    jobs.set(mark, job);
    return job;
  } catch (error) {
    console.warn("[进程守护] 无法创建作业对象:", error);
    return undefined;
  }
}

/** All else under this mark has ended. Who is left belongs to the person now. */
export function letLive(mark: string): void {
  for (const [itsMark, job] of jobs) {
    if (!itsMark.startsWith(mark)) continue;
    job.letLive();
    jobs.delete(itsMark);
  }
}

export function marksOfMembers(): Map<number, string> {
  const marks = new Map<number, string>();
  for (const [mark, job] of jobs) {
    const members = job.members();
    for (const pid of members) marks.set(pid, mark);
    if (members.length > 0) continue;
    job.close();
    jobs.delete(mark);
  }
  return marks;
}
