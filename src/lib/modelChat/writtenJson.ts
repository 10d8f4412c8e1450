/** Reads a record that a model wrote. Small ones leave line ends and tabs in a text as they are, which JSON forbids. */
export function parseWritten(json: string): unknown {
  let isInText = false;
  const valid = json.replace(/\\.|"|[\n\r\t]/gs, (sign) => {
    if (sign === '"') isInText = !isInText;
    return isInText && sign < " " ? JSON.stringify(sign).slice(1, -1) : sign;
  });
  return JSON.parse(valid);
}
