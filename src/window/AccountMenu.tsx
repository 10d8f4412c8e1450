import { useState } from "react";
import { useNavigate } from "react-router";
import { ProfileMenu, type ProfileMenuProps } from "../app/menu/ProfileMenu.tsx";
import { useStored } from "../app/useStored.ts";
import { FeedbackModal } from "../home/dialogs/FeedbackModal.tsx";
import { getAccount, maskedEmail, signOut } from "../services/account.ts";
import { requestSettings } from "../services/buses.ts";
import { loadSettings, onSettingsChange } from "../services/settings/appSettings.ts";

/** Answers the function that signs the user out and shows the way back in. */
export function useSignOut(): () => void {
  const navigate = useNavigate();
  return () => {
    signOut();
    navigate("/welcome", { replace: true });
  };
}

/** The name and address of the user, as far as they may be shown. */
export function useAccountNames(): { name?: string | undefined; email?: string | undefined } {
  const hideEmail = useStored(onSettingsChange, loadSettings).hideEmail;
  const account = getAccount();
  return {
    name: account?.name?.trim() || account?.firstName,
    email: hideEmail ? maskedEmail(account?.email ?? "") : account?.email,
  };
}

type AccountMenuProps = Required<Pick<ProfileMenuProps, "align" | "onLanguageModels">>;

export function AccountMenu(props: AccountMenuProps) {
  const [isFeedbackOpen, setFeedbackOpen] = useState(false);
  return (
    <>
      <ProfileMenu
        {...props}
        {...useAccountNames()}
        onSettings={() => requestSettings("general")}
        onFeedback={() => setFeedbackOpen(true)}
        onSignOut={useSignOut()}
      />
      {isFeedbackOpen && <FeedbackModal onClose={() => setFeedbackOpen(false)} />}
    </>
  );
}
