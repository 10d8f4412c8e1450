/*
 * Loads and saves the desk of a project, and splits typed lists at commas and white space. Empty
 * pieces are dropped, so "a.com, ,b.org" gives two entries.
 */
import type { ServiceDesk, ServiceDeskSettings } from "../../../lib/manage/desk.ts";
import { manageRequest } from "../../../services/controlPlane/manage.ts";

const deskPath = (projectId: string) => `/it/projects/${encodeURIComponent(projectId)}/desk`;

export const getServiceDesk = (projectId: string) => manageRequest<ServiceDesk>(deskPath(projectId));

/** `read`: as they were before the changes. */
export function saveServiceDesk(
  projectId: string,
  settings: ServiceDeskSettings,
  read: ServiceDeskSettings,
): Promise<ServiceDesk> {
  // Picked one by one because callers may pass a whole ServiceDesk, whose address or can_edit
  // don't belong among the settings.
  const { enabled, allowed_domains, first_responder_agent_id, sla, hours, portal } = settings;
  const body = { enabled, allowed_domains, first_responder_agent_id, sla, hours, portal, read };
  return manageRequest(deskPath(projectId), { method: "PUT", body });
}

/** Pieces of a list that somebody typed. */
export const splitList = (text: string): string[] => text.split(/[\s,]+/).filter(Boolean);
