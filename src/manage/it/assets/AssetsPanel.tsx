/*
 * Lists the assets that match a search and, for those who may edit, lets them create assets,
 * change holder and status, and open the relationships of one. The search text forms the query
 * key, the answer feeds the rows, and each row reports a change upwards, where it is sent through
 * act. The can_edit flag of the answer decides between editable rows and plain text. Colleagues
 * supply both the choices for a holder and the name of the present one.
 */
import { useState } from "react";
import { changeFields } from "../../../app/changeFields.ts";
import { Button } from "../../../app/controls/Button.tsx";
import { Dropdown, type DropdownGroup } from "../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { TextField } from "../../../app/controls/TextField.tsx";
import { askTexts } from "../../../app/notices/notices.ts";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuitePanel } from "../../../app/suite/SuitePanel.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { useGrowingCount } from "../../../app/useGrowingCount.ts";
import {
  ASSET_STATUSES,
  type AssetChange,
  type AssetStatus,
  type ItAsset,
} from "../../../lib/manage/assets.ts";
import type { Colleagues } from "../../useColleagues.ts";
import { AssetRelations } from "./AssetRelations.tsx";
import { createItAsset, listItAssets, updateItAsset } from "./client.ts";

interface AssetsPanelProps {
  colleagues: Colleagues;
  onClose(): void;
}

/**
 * Hands over the status and holder that the row was showing as the state before the change. The
 * callback gets its read from changeFields and sends it along with the change, so a request
 * carries both what is wanted and what it was based on.
 */
function changeAsset({ id, status, assigned_user_id }: ItAsset, change: AssetChange) {
  return changeFields(id, change, { status, assigned_user_id }, (read) => updateItAsset(id, change, read));
}

export function AssetsPanel({ colleagues, onClose }: AssetsPanelProps) {
  // Kept as typed, with its spaces, since the text field shows it; it is trimmed only for the
  // query.
  const [search, setSearch] = useState("");
  /** The asset whose relationships are shown. */
  const [opened, setOpened] = useState<string | null>(null);
  // Key and request use the same trimmed text, so "mac" and "mac " count as one search.
  const { data, error, act, reload } = useCloudQuery(
    ["it-assets", search.trim()],
    () => listItAssets(search.trim()),
    { keepsAnswer: true },
  );
  // Empty also while nothing has been loaded, which is why the hint for an empty list checks data
  // as well.
  const assets = data?.assets ?? [];
  // Only the first count rows are drawn. While more remain, an extra list item carrying the end
  // ref follows them: with 250 assets and a count of 100, that is 100 rows plus this item. It
  // disappears once count reaches the length.
  const [count, end] = useGrowingCount(assets.length, 100);
  // The empty id stands for no holder and matches the empty value that a row gives its dropdown
  // when assigned_user_id is null.
  const holders = toOptions([
    ["", "Nobody"],
    ...colleagues.people.map(({ id, name }) => [id, name] as const),
  ]);
  const create = () =>
    askTexts(
      "New asset",
      [{ label: "Asset tag (e.g. LAPTOP-0042)" }, { label: "What is it? (e.g. MacBook Pro 14)" }],
      {
        of: "new asset",
        // The texts arrive in the order of the labels above. The list is reloaded only after the
        // asset was created; when the request fails, reload is skipped and the rejection goes back
        // to askTexts.
        send: ([tag = "", name = ""]) => createItAsset({ tag, name }).then(reload),
      },
    );
  return (
    <SuitePanel
      title="Assets"
      onClose={onClose}
      actions={
        <>
          <TextField
            icon="search"
            type="search"
            aria-label="Search assets"
            placeholder="Search tag, name or serial"
            value={search}
            onChange={({ target }) => setSearch(target.value)}
          />
          {data?.can_edit && (
            <Button icon="plus" onClick={() => void create()}>
              New asset
            </Button>
          )}
        </>
      }
    >
      <SuiteError text={error} />
      <ul className="suite-rows">
        {assets.slice(0, count).map((asset) =>
          data?.can_edit ? (
            <li key={asset.id}>
              <AssetRow
                asset={asset}
                holders={holders}
                holder={colleagues.nameOf(asset.assigned_user_id)}
                isOpen={asset.id === opened}
                onToggle={() => setOpened(asset.id === opened ? null : asset.id)}
                onChange={(change) => void act(() => changeAsset(asset, change))}
              />
              {asset.id === opened && <AssetRelations asset={asset} all={assets} />}
            </li>
          ) : (
            <li key={asset.id} className="suite-row">
              <span>
                {asset.tag} {describe(asset)}
              </span>
              <small>{ASSET_STATUSES.find(([id]) => id === asset.status)?.[1]}</small>
            </li>
          ),
        )}
        {count < assets.length && <li ref={end} />}
        {data && assets.length === 0 && (
          <li className="suite-hint">{data.can_edit ? "No assets yet." : "Nothing is assigned to you."}</li>
        )}
      </ul>
    </SuitePanel>
  );
}

/**
 * An empty serial adds nothing: name "MacBook Pro 14" with serial "C02" gives "· MacBook Pro 14 ·
 * C02", without a serial just "· MacBook Pro 14".
 */
const describe = ({ name, serial }: ItAsset) => `· ${name}${serial && ` · ${serial}`}`;

interface AssetRowProps {
  asset: ItAsset;
  holders: DropdownGroup[];
  /** Named also where they have left the company. */
  holder: string;
  /**
   * Used here only for aria-expanded; the relationships themselves are rendered by the panel,
   * below the row. As the panel holds a single opened id, opening one row closes another.
   */
  isOpen: boolean;
  onToggle(): void;
  onChange(change: AssetChange): void;
}

/**
 * Holder and status are linked in one direction. Picking a person also sets the status to in_use,
 * and picking the empty entry sends unassign with in_stock instead of an empty user id. The status
 * dropdown sends the status alone, so it leaves the holder out of the change. The holder's name
 * goes in as the placeholder because somebody who is not among the colleagues has no entry in the
 * choices.
 */
function AssetRow({ asset, holders, holder, isOpen, onToggle, onChange }: AssetRowProps) {
  const { tag, status, assigned_user_id } = asset;
  return (
    <div className="suite-row">
      <span>
        <button
          type="button"
          className="asset-tag"
          data-tip="Relationships"
          aria-expanded={isOpen}
          onClick={onToggle}
        >
          {tag}
        </button>{" "}
        {describe(asset)}
      </span>
      <Dropdown
        className="is-framed"
        label={`Holder of ${tag}`}
        value={assigned_user_id ?? ""}
        placeholder={holder}
        groups={holders}
        onChange={(id) =>
          onChange(id ? { assigned_user_id: id, status: "in_use" } : { unassign: true, status: "in_stock" })
        }
      />
      <Dropdown
        className="is-framed"
        label={`Status of ${tag}`}
        value={status}
        groups={toOptions(ASSET_STATUSES)}
        onChange={(id) => onChange({ status: id as AssetStatus })}
      />
    </div>
  );
}
