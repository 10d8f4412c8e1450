/*
 * Turns what the board pages need into requests to the cloud, with paths and bodies put together
 * in one place. Lists come wrapped in an object and are unwrapped before they are returned.
 * Nothing is caught here, so a failed request reaches the caller as a rejected promise. Saving,
 * asking the designer and applying the brand kit also send `base_version`, the state of the board
 * that they build on.
 */
import type {
  Board,
  BoardSummary,
  BoardTemplate,
  BrandCheckResult,
  Visibility,
} from "../../lib/design/records.ts";
import { queryString } from "../../services/controlPlane/client.ts";
import { boardsRequest, designRequest } from "../client.ts";

export interface BoardVersion {
  /**
   * The number that `restoreBoardVersion` takes to go back to this state.
   */
  version: number;
  /** How many it had. */
  layers: number;
  /**
   * May be missing; the history then shows the number of layers alone.
   */
  created_at?: string;
}

/** Somebody to ask for a design, each with a hand of their own. */
export interface DesignAgent {
  id: string;
  name: string;
}

export type BoardScope = "mine" | "workspace";

/**
 * Encoded so that an id stays one segment of the path: "a/b" gives "/boards/a%2Fb", not a path one
 * level deeper.
 */
const pathOf = (id: string) => `/boards/${encodeURIComponent(id)}`;

export const listBoardTemplates = async () =>
  (await boardsRequest<{ templates: BoardTemplate[] }>("/templates")).templates;

export const listBoards = async (scope: BoardScope) =>
  (await boardsRequest<{ boards: BoardSummary[] }>(`/boards${queryString({ scope })}`)).boards;

export const listDesignAgents = async () =>
  (await boardsRequest<{ agents: DesignAgent[] }>("/agents")).agents;

export const getBoard = (id: string) => boardsRequest<Board>(pathOf(id));

export const createBoard = (template_id: string) =>
  boardsRequest<Board>("/boards", { method: "POST", body: { template_id } });

export const generateBoard = (body: { brief: string; template_id: string; role: string }) =>
  boardsRequest<Board>("/boards/generate", { method: "POST", body });

export const deleteBoard = (id: string) => boardsRequest(pathOf(id), { method: "DELETE" });

/** All writes name the version that they are based on; a newer one is a `BoardConflictError`. */
export const saveBoard = (
  id: string,
  {
    heard: heard_spans,
    ...board
  }: Pick<Board, "title" | "background"> & {
    base_version: number;
    nodes: readonly object[];
    /** The others are to load the board: they haven't got all of it over the live channel. */
    is_news: boolean;
    /**
     * Goes out as `heard_spans`; the other fields keep their names in the body.
     */
    heard: object;
  },
) => boardsRequest<{ version: number }>(pathOf(id), { method: "PUT", body: { ...board, heard_spans } });

export const setBoardVisibility = (id: string, visibility: Visibility) =>
  boardsRequest<{ visibility: Visibility }>(pathOf(id), { method: "PATCH", body: { visibility } });

/**
 * Same path and method as the visibility; only the field in the body tells the two changes apart.
 */
export const setBoardTemplate = (id: string, is_template: boolean) =>
  boardsRequest<{ is_template: boolean }>(pathOf(id), { method: "PATCH", body: { is_template } });

export const listBoardVersions = async (id: string) =>
  (await boardsRequest<{ versions: BoardVersion[] }>(`${pathOf(id)}/versions`)).versions;

/**
 * `version` is the state to go back to, not the one that the open board is based on. No base
 * version is sent.
 */
export const restoreBoardVersion = (id: string, version: number) =>
  boardsRequest<Board>(`${pathOf(id)}/restore`, { method: "POST", body: { version } });

/**
 * Answers with the whole changed board and a summary beside its fields, which has to be split off
 * before the board is compared with another.
 */
export const askBoardDesigner = (
  id: string,
  body: { instruction: string; role: string; base_version: number },
) => boardsRequest<Board & { summary: string }>(`${pathOf(id)}/assist`, { method: "POST", body });

/**
 * Sends only the id, so edits that aren't stored yet take no part in the check.
 */
export const checkBoardBrand = (id: string) => boardsRequest<BrandCheckResult>(`${pathOf(id)}/brand-check`);

export const applyBrandKit = (id: string, base_version: number) =>
  boardsRequest<Board>(`${pathOf(id)}/apply-kit`, { method: "POST", body: { base_version } });

/**
 * Unlike the other requests here, this one goes through `designRequest`.
 */
export const requestBoardTicket = (id: string) =>
  designRequest<{ url: string }>(`${pathOf(id)}/live/ticket`, { method: "POST" });
