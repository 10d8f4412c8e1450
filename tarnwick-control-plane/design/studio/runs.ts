/*
 * Runs a studio tool as a background job while the request that asked for it waits. A run is
 * checked first, so a wish that can't work is refused before a job exists. The job then loads the
 * pictures, changes them here or has the media server draw or speak, and stores the outcome as
 * assets. Request and job meet in a map in memory, keyed by job id, whereas the asset ids saved
 * with the job outlive the process and keep finished work from being done and paid again. Whoever
 * got a job id instead of assets asks for the outcome later.
 */
import { buffer } from "node:stream/consumers";
import type { DesignAsset, StudioJob, StudioReply, StudioRequest } from "../../../src/lib/design/records.ts";
import { slug } from "../../../src/lib/slug.ts";
import { type Account, findAccount } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import type { Job } from "../../jobs/jobs.ts";
import type { Size } from "../../models/media/mediaServer.ts";
import { type MediaKind, openMediaMeter } from "../../models/media/mediaUse.ts";
import { failure } from "../../shared/errors.ts";
import { openPicture, sizeOf } from "../../shared/pictures.ts";
import { addAsset, findAsset, type NewAsset } from "../library/assets.ts";
import { LOCAL_TOOLS } from "./localTools.ts";
import { cropTo, readAspect, sizeText } from "./pictures.ts";
import { growPicture, prepareRetouch, readMask } from "./retouch.ts";
import { instructionOf, marginsIn, TOOLS } from "./tools.ts";

/**
 * The whole run becomes the job's input and is read again after a restart, so it may hold only
 * what can be stored with a job.
 */
export interface StudioRun extends StudioRequest {
  /** Told to the model, but not kept as what the user asked for: a brand's colors and tone. */
  guidance?: string;
}

export interface StudioRuns {
  /** Answers the assets, or the job's id when that takes longer than `patienceMs`. */
  start(account: Account, run: StudioRun, patienceMs?: number): Promise<StudioReply>;
  /**
   * Throws 404 for a job that is unknown, of another kind or of another account.
   */
  find(account: Account, job: string): StudioJob;
}

/** What is done here doesn't wait for a slow server. */
const kindOf = (tool: string) => (tool in LOCAL_TOOLS ? "studio-local" : "studio");
/**
 * Must name both kinds that `kindOf` can answer: a kind left out would get no handler below, and
 * `find` would deny its jobs.
 */
const JOB_KINDS = ["studio", "studio-local"];

/** Work that the user waits for, but that goes on when the control plane is started again meanwhile. */
export function createStudioRuns(services: Services): StudioRuns {
  const { db, jobs } = services;
  /** Requests that wait for the end of a job. */
  const waiting = new Map<string, PromiseWithResolvers<string[] | null>>();

  // Ends a job and wakes the request that waits for it, if there still is one. After a restart the
  // map is empty, so the optional calls do nothing and the outcome is reached through `find`.
  const finish = async ({ id, accountId, input, state, save, signal }: Job<StudioRun, string[]>) => {
    const account = findAccount(db, accountId);
    if (!account) return [];
    try {
      // `state` is what `save` kept in an earlier try. When it is there, the assets exist and are
      // booked already, so the work is skipped.
      const assets = state ?? (await work(services, account, input, save, signal));
      waiting.get(id)?.resolve(assets);
      return assets;
    } catch (error) {
      // Broken off, it goes on after the next start.
      if (signal.aborted) waiting.get(id)?.resolve(null);
      else waiting.get(id)?.reject(error);
      // Thrown on after the waiting request was told, since the job itself has to end as failed or
      // broken off too.
      throw error;
    }
  };
  for (const kind of JOB_KINDS) jobs.define(kind, finish, { atOnce: 4, endsWithAccess: true });

  return {
    async start(account, run, patienceMs) {
      requirePossible(run);
      // Called for its error alone: a picture the account can't use refuses the request here, not
      // later inside the job.
      for (const id of run.asset_ids) findAsset(services, account, id);
      const job = jobs.start(kindOf(run.tool), {
        accountId: account.id,
        tenantId: account.tenantId,
        input: run,
      });
      const end = Promise.withResolvers<string[] | null>();
      // There is no `await` between starting the job and this line, so the entry is in place
      // before the job's asynchronous work can end.
      waiting.set(job, end);
      let timer: NodeJS.Timeout | undefined;
      // Without `patienceMs` no timer is set and this promise never settles, so the request waits
      // for the job itself. With 0 the timer is still set.
      const patience = new Promise<null>((resolve) => {
        if (patienceMs !== undefined) timer = setTimeout(resolve, patienceMs, null);
      });
      try {
        const ids = await Promise.race([end.promise, patience]);
        // Null comes from the timer or from a job broken off by a shutdown; in both cases the
        // caller gets the job's id to ask again with.
        return ids ? { assets: ids.map((id) => findAsset(services, account, id)) } : { job };
      } finally {
        clearTimeout(timer);
        waiting.delete(job);
      }
    },
    find(account, id) {
      const job = jobs.find(id);
      if (!job || !JOB_KINDS.includes(job.kind) || job.accountId !== account.id) {
        throw failure(404, "This run doesn't exist any more.");
      }
      const { status, result, error } = job;
      // A stopped job is told as failed too, as the studio's reply has no state of its own for it.
      if (status === "failed" || status === "stopped") return { status: "failed", ...(error && { error }) };
      const ids = status === "done" ? (result as string[]) : [];
      const assets = ids.map((asset) => findAsset(services, account, asset));
      return assets[0] ? { status, asset: assets[0], assets } : { status: "running" };
    },
  };
}

const toolOf = (id: string) => {
  const tool = TOOLS.find((known) => known.id === id);
  if (!tool) throw failure(422, "The studio doesn't have this tool.");
  return tool;
};

/** What can be said before any work begins. */
function requirePossible({ tool: id, text, asset_ids, mask, params }: StudioRun): void {
  const tool = toolOf(id);
  // The first check that fails gives the sentence. Inpaint with neither picture nor mask is told
  // about the picture.
  const [least, most] = tool.images;
  if (asset_ids.length < least) {
    throw failure(
      422,
      least > 1 ? `${tool.label} needs ${least} pictures.` : `${tool.label} needs a picture.`,
    );
  }
  // References for a new picture are up to the model.
  if (asset_ids.length > most && id !== "generate") {
    throw failure(
      422,
      most === 0 ? `${tool.label} takes no picture.` : `${tool.label} takes ${most} pictures at most.`,
    );
  }
  // Counted without outer spaces: " a " has one character left and is refused.
  if (tool.needs_text && text.trim().length < 2) throw failure(422, "Say in a few words what you want.");
  if (tool.mask && !mask) throw failure(422, "Paint the area to change in the Studio first.");
  // The margins are thrown away here; the call is made for the error it throws when no side grows.
  if (id === "outpaint") marginsIn(params);
  if (id === "replace_background" && !text.trim() && asset_ids.length < 2) {
    throw failure(422, "Describe the new background, or add a picture of it.");
  }
  // Built only for its errors, such as a missing search word. `make` builds it again for the
  // model.
  instructionOf(tool, { text, params });
}

/**
 * A content type missing here counts as an image, and one missing in `ENDINGS` gets the ending
 * png.
 */
const KINDS: Record<string, DesignAsset["kind"]> = { "audio/mpeg": "audio", "model/gltf-binary": "model3d" };
const ENDINGS: Record<string, string> = {
  "image/jpeg": "jpg",
  "audio/mpeg": "mp3",
  "model/gltf-binary": "glb",
};

/**
 * Local tools leave out `model`, `served_by` and `book`, so their assets name no model and nothing
 * is booked for them.
 */
interface Made {
  files: Buffer[];
  contentType: string;
  model?: string;
  served_by?: string;
  /** Books what was used. */
  book?(): void;
}

async function work(
  services: Services,
  account: Account,
  run: StudioRun,
  save: (assets: string[]) => void,
  signal: AbortSignal,
): Promise<string[]> {
  const { db, files } = services;
  const inputs = run.asset_ids.map((id) => findAsset(services, account, id));
  // An asset without a kind counts as a picture.
  if (inputs.some(({ kind = "image" }) => kind !== "image")) throw failure(422, "Choose pictures only.");
  // Keeps the order of `asset_ids`, on which instructions that speak of the first and second
  // picture rely.
  const pictures = await Promise.all(inputs.map(({ file_id }) => buffer(files.open(file_id))));
  const made = await make(services, account, run, pictures, signal);
  const kind = KINDS[made.contentType] ?? "image";
  // The user's own words without the guidance; a tool used without words passes on the prompt of
  // its first picture.
  const prompt = run.text.trim() || inputs[0]?.prompt || "";
  const ending = ENDINGS[made.contentType] ?? "png";
  const assets: NewAsset[] = [];
  for (const content of made.files) {
    const size = kind === "image" ? sizeText(await sizeOf(content)) : "";
    const file = {
      name: `${slug(prompt, run.tool)}.${ending}`,
      contentType: made.contentType,
      module: "design",
      visibility: "private" as const,
    };
    // Storing is awaited and so has to be over before the transaction, whose callback runs without
    // a pause.
    const { id: file_id } = await files.store(account, file, content);
    const { model = "", served_by = "" } = made;
    const origin = { tool: run.tool, model, served_by, parent_id: inputs[0]?.id ?? null };
    assets.push({ file_id, size, prompt, kind, ...origin });
  }
  // Together: what is in the library is paid once, whenever the process dies.
  return db.transaction(() => {
    const ids = assets.map((asset) => addAsset(db, account, asset).id);
    made.book?.();
    save(ids);
    return ids;
  });
}

async function make(
  services: Services,
  account: Account,
  run: StudioRun,
  pictures: Buffer[],
  signal: AbortSignal,
): Promise<Made> {
  const tool = toolOf(run.tool);
  const [first] = pictures;
  const local = LOCAL_TOOLS[tool.id];
  // Comes before the media server is looked up, so these tools work with no server connected.
  if (local && first) {
    return { files: [await local.run(first, readAspect(run.aspect))], contentType: local.contentType };
  }
  const { server, isPractice } = await services.media.current();
  const missing = () =>
    failure(
      503,
      isPractice
        ? `${tool.label} needs a model for images or voice. Connect one under Settings → Models.`
        : `${server.name} can't do this. Choose another tool or connect another server.`,
    );
  // Answers a function that books an amount. It is called only in the transaction in `work`, so an
  // answer that is refused before costs nothing.
  const meter = (model: string, kind: MediaKind) =>
    openMediaMeter(services, account, { model, kind, isAuto: !run.model });

  if (tool.needs === "voice") {
    if (!server.voice) throw missing();
    const book = meter(server.voice, "voice");
    const { voice = "alloy", style = "" } = run.params;
    const speech = { model: server.voice, text: run.text, voice: String(voice), style: String(style) };
    const sound = await server.speak(speech, signal);
    // Checked before anything is returned, so what can't be played is neither stored nor booked.
    if (!isSound(sound)) {
      throw failure(502, `${server.name} answered with something that is no sound. Try again.`);
    }
    return {
      files: [sound],
      contentType: "audio/mpeg",
      model: server.voice,
      served_by: server.name,
      book: () => book(run.text.length),
    };
  }

  // With pictures given, only models that can edit are left; without them every image model will
  // do.
  const able = server.images.filter(({ edits }) => edits || pictures.length === 0);
  // A model named in the run is never swapped for another. Only a run that names none gets the
  // first that is able.
  const model = run.model ? able.find(({ id }) => id === run.model)?.id : able[0]?.id;
  // A flow may have been made with another server.
  if (!model && able.length > 0) {
    throw failure(422, `${tool.label} can't use the model ${run.model} here. Choose another one.`);
  }
  if (!model) throw missing();
  const book = meter(model, "image");
  const prompt = [instructionOf(tool, run), run.guidance].filter(Boolean).join("\n\n");
  const draw = async (size: Size, images: Buffer[], mask?: Buffer) => {
    const drawn = await server.draw({ model, prompt, size, n: run.n, images, mask }, signal);
    await Promise.all(drawn.map(sizeOf)).catch(() => {
      throw failure(502, `${server.name} answered with something that is no picture. Try again.`);
    });
    return drawn;
  };

  let made: Buffer[];
  if (first && tool.group === "finish") {
    const { picture, painted } = await paintedArea(run, first);
    // The model draws in a frame of a size it knows, not in the picture's own. `retouch.finish`
    // brings the result back: a picture of 900x300 went out as 1536x1024 and is 900x300 again.
    const frame = server.sizeFor(model, await sizeOf(picture));
    const retouch = await prepareRetouch(picture, painted, frame);
    made = await draw(frame, [retouch.image, ...(await asPng(pictures.slice(1)))], retouch.mask);
    made = await Promise.all(made.map(retouch.finish));
  } else {
    const shape = readAspect(run.aspect);
    // The server's nearest size may differ from the shape asked for, so the result is cut
    // afterwards. For 16:9, a width of 1792 leaves a height of 1008.
    made = await draw(server.sizeFor(model, shape), await asPng(pictures));
    made = await Promise.all(made.map((picture) => cropTo(picture, shape, true)));
  }
  return {
    files: made,
    contentType: "image/png",
    model,
    served_by: server.name,
    // Counts the pictures that came back, not the `n` that was asked for.
    book: () => book(made.length),
  };
}

/** Some servers answer in another format than they were asked for; it can be played all the same. */
const SOUND_STARTS = /^(ID3|RIFF|OggS|fLaC|\xff[\xe0-\xff]|.{4}ftyp)/s;
/**
 * Latin-1 turns each byte into one character, so the pattern sees raw bytes. Eight are enough for
 * the longest case, four bytes and then "ftyp"; the `s` flag lets those four include a line break.
 */
const isSound = (content: Buffer): boolean => SOUND_STARTS.test(content.toString("latin1", 0, 8));

/** Where the model may change the picture; null: everywhere. */
async function paintedArea({ tool, params, mask }: StudioRun, picture: Buffer) {
  if (tool === "outpaint") return growPicture(picture, marginsIn(params));
  if (!mask) return { picture, painted: null };
  // Cuts off the head of a data URL. Without a comma `indexOf` gives -1, the slice starts at 0,
  // and the whole text is read as base64.
  const bytes = Buffer.from(mask.slice(mask.indexOf(",") + 1), "base64");
  return { picture, painted: await readMask(bytes, await sizeOf(picture)) };
}

/** Larger ones are scaled down by the models anyway. */
const MOST_SIDE = 2048;

/**
 * Fits each picture into the square without enlarging it: 4096x1024 becomes 2048x512, and 60x30
 * stays.
 */
const asPng = (pictures: readonly Buffer[]) =>
  Promise.all(
    pictures.map((picture) =>
      openPicture(picture)
        .resize({ width: MOST_SIDE, height: MOST_SIDE, fit: "inside", withoutEnlargement: true })
        .png()
        .toBuffer(),
    ),
  );
