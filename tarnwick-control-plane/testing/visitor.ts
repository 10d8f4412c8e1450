/** What somebody does at the address of a control plane, wherever it runs. */
import { canClose } from "../sandbox/walls.ts";

/** Where nothing can be closed off, cloud runs are tested as they are there. */
export const allowOpenSandboxes = async (url: string, cookie: string): Promise<void> =>
  void (canClose() || (await submit(url, "/dashboard/open-sandboxes", { given: "yes" }, cookie)));

/**
 * Takes just the name=value pair, as attributes such as Path after the first semicolon have no
 * place in a request's cookie header. A reply that sets no cookie gives "".
 */
export const cookieOf = (reply: Response): string => reply.headers.get("set-cookie")?.split(";")[0] ?? "";

/**
 * The redirect isn't followed, so the caller sees the reply itself, with its status and any cookie
 * it sets. Another `origin` than `url` sends the form as if from a different site.
 */
export const submit = (url: string, path: string, form: Record<string, string>, cookie = "", origin = url) =>
  fetch(url + path, {
    method: "POST",
    headers: { origin, cookie, "content-type": "application/x-www-form-urlencoded" },
    body: new URLSearchParams(form),
    redirect: "manual",
  });

export async function startDevice(url: string): Promise<{ device_code: string; user_code: string }> {
  return (await fetch(`${url}/api/auth/device/start`, { method: "POST" })).json();
}

export const pollDevice = (url: string, device_code: string) =>
  fetch(`${url}/api/auth/device/token`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ device_code }),
  });

/**
 * Plays both sides of the sign-in: the device asks for its codes, the person behind `cookie`
 * approves the user code, and the device then polls with its own code. It polls once, so the
 * approval has to be through before.
 */
export async function connectComputer(url: string, cookie: string) {
  const ticket = await startDevice(url);
  await submit(url, "/auth/device", { code: ticket.user_code, decision: "approve" }, cookie);
  return (await (await pollDevice(url, ticket.device_code)).json()) as {
    access_token: string;
    api_token: string;
  };
}
