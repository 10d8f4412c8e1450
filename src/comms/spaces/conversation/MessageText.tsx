import { LinkedText } from "../../../app/controls/LinkedText.tsx";

/** What somebody wrote: plain, but for addresses to follow and words in bold, which shared mails begin with. */
export const MessageText = ({ text }: { text: string }) =>
  text.split(/\*\*(?=\S)([^*\n]+)(?<=\S)\*\*/).map((part, index) => {
    const key = `${index} ${part}`;
    return index % 2 ? (
      <strong key={key}>
        <LinkedText own text={part} />
      </strong>
    ) : (
      <LinkedText own key={key} text={part} />
    );
  });
