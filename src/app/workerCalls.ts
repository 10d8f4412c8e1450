/** Questions and answers between the page and a worker that does one kind of work for it. */
import { messageOf } from "../lib/messageOf.ts";

interface Call<Request> {
  id: number;
  request: Request;
}
interface Answer<Result> {
  id: number;
  result?: Result;
  error?: string;
}

/** The worker starts with the first call, and anew after a crash. */
export function createWorkerClient<Request, Result>(start: () => Worker) {
  let worker: Worker | undefined;
  let lastId = 0;
  const pending = new Map<number, { resolve(result: Result): void; reject(error: Error): void }>();

  const begin = () => {
    const started = start();
    started.onmessage = ({ data }: MessageEvent<Answer<Result>>) => {
      const call = pending.get(data.id);
      pending.delete(data.id);
      if (data.error !== undefined) call?.reject(new Error(data.error));
      else call?.resolve(data.result as Result);
    };
    started.onerror = () => {
      started.terminate();
      worker = undefined;
      for (const call of pending.values()) call.reject(new Error("The worker crashed."));
      pending.clear();
    };
    return started;
  };

  return (request: Request): Promise<Result> =>
    new Promise((resolve, reject) => {
      worker ??= begin();
      lastId += 1;
      pending.set(lastId, { resolve, reject });
      worker.postMessage({ id: lastId, request } satisfies Call<Request>);
    });
}

/** To be called once in the worker. */
export function answerCalls<Request, Result>(work: (request: Request) => Result | Promise<Result>): void {
  self.onmessage = async ({ data: { id, request } }: MessageEvent<Call<Request>>) => {
    try {
      self.postMessage({ id, result: await work(request) } satisfies Answer<Result>);
    } catch (error) {
      const message = messageOf(error);
      self.postMessage({ id, error: message } satisfies Answer<Result>);
    }
  };
}
