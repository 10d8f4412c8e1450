/*
 * Shows how one asset is related to others and lets the user add or remove such links. The details
 * of the asset come from a query, and both changes run through the act of that same query, so
 * their errors appear in the one error line on top. The list of candidates is handed in by the
 * parent, while the sentence on what is affected comes from the loaded details.
 */
import { type FormEvent, useState } from "react";
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { ASSET_RELATION_LABELS, CHOSEN_RELATIONS, type ItAsset } from "../../../lib/manage/assets.ts";
import { getItAsset, linkItAssets, unlinkItAssets } from "./client.ts";
import "./assets.css";

interface AssetRelationsProps {
  asset: ItAsset;
  /** Those that it can be related to. */
  all: readonly ItAsset[];
}

export function AssetRelations({ asset: { id, tag }, all }: AssetRelationsProps) {
  // The id is part of the key, so answers of different assets are kept apart.
  const { data, error, act } = useCloudQuery(["it-asset", id], () => getItAsset(id));
  const [kind, setKind] = useState<string>("depends_on");
  // Empty means that nothing is chosen yet, which also keeps the Add button disabled.
  const [other, setOther] = useState("");
  // Without preventDefault the browser would submit the form itself and reload the page. The
  // chosen asset is cleared only when act gives a truthy result, so after a failure the choice is
  // still there for another try. The kind stays as it is in both cases.
  const add = async (event: FormEvent) => {
    event.preventDefault();
    if (await act(() => linkItAssets(id, other, kind))) setOther("");
  };
  // An asset can't be picked as its own counterpart.
  const others = all.filter((asset) => asset.id !== id);
  // The form and the links wait for data. A link whose kind has no label is shown with the raw
  // kind.
  return (
    <div className="asset-relations">
      <SuiteError text={error} />
      {!data && !error && <p className="suite-hint">Loading…</p>}
      {data && (
        <>
          {data.links.map((link) => (
            <p key={link.id} className="suite-row">
              <span>
                {tag} {ASSET_RELATION_LABELS[link.kind] ?? link.kind}{" "}
                <strong>
                  {link.asset.tag} · {link.asset.name}
                </strong>
              </span>
              <IconButton
                icon="x"
                label={`Remove relationship with ${link.asset.tag}`}
                onClick={() => void act(() => unlinkItAssets(id, link.id))}
              />
            </p>
          ))}
          <form className="suite-bar" onSubmit={add}>
            {tag}
            <Dropdown
              className="is-framed"
              label="Relationship"
              value={kind}
              groups={toOptions(CHOSEN_RELATIONS)}
              onChange={setKind}
            />
            <Dropdown
              className="is-framed"
              label="Related asset"
              value={other}
              placeholder="Choose an asset…"
              groups={toOptions(others.map((asset) => [asset.id, `${asset.tag} · ${asset.name}`]))}
              onChange={setOther}
            />
            <Button type="submit" disabled={!other}>
              Add
            </Button>
          </form>
          <p className="suite-hint">
            {data.impact.length > 0
              ? `If ${tag} goes down, it affects: ${data.impact.map((affected) => affected.tag).join(", ")}`
              : `Nothing else depends on ${tag}.`}
          </p>
        </>
      )}
    </div>
  );
}
