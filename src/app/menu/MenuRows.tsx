/** The rows that menus are assembled from; a menu itself is a `Popup` with the role "menu". */
import type { ReactNode } from "react";
import { Icon, type IconName } from "../icons/Icon.tsx";

export interface MenuRowTextProps {
  label: ReactNode;
  /** A second line that says what the entry does. */
  hint?: ReactNode;
  icon?: IconName;
}

export const MenuRowText = ({ label, hint, icon }: MenuRowTextProps) => (
  <>
    {icon && <Icon name={icon} size={15} />}
    <span className="menu-row-label">
      {label}
      {hint && <small className="menu-row-hint">{hint}</small>}
    </span>
  </>
);

export interface MenuItemProps extends MenuRowTextProps {
  /** Quiet text at the end: a value or a shortcut. */
  value?: ReactNode;
  tip?: string;
  danger?: boolean;
  disabled?: boolean;
  onClick(): void;
}

export function MenuItem({ label, hint, icon, value, tip, danger, disabled, onClick }: MenuItemProps) {
  return (
    <button
      type="button"
      role="menuitem"
      className={`menu-row ${danger ? "is-danger" : ""}`}
      data-tip={tip}
      disabled={disabled}
      onClick={onClick}
    >
      <MenuRowText icon={icon} label={label} hint={hint} />
      {value && <span className="menu-row-value">{value}</span>}
    </button>
  );
}

export interface MenuCheckRowProps extends MenuRowTextProps {
  checked: boolean;
  disabled?: boolean;
  /** One of several that exclude each other. */
  radio?: boolean;
  onClick(): void;
}

/** Stays in the open menu, so that several can be changed at once. */
export function MenuCheckRow(props: MenuCheckRowProps) {
  const { icon, label, hint, checked, disabled, radio, onClick } = props;
  return (
    <button
      type="button"
      {...{ role: radio ? "menuitemradio" : "menuitemcheckbox", "aria-checked": checked }}
      className="menu-row"
      disabled={disabled}
      onClick={onClick}
    >
      <MenuRowText icon={icon} label={label} hint={hint} />
      {checked && <Icon name="check" size={14} />}
    </button>
  );
}

export const MenuLine = () => <hr className="menu-line" />;
export const MenuLabel = ({ children }: { children: ReactNode }) => (
  <div className="menu-label">{children}</div>
);
