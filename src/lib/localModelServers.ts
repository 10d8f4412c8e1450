/** Model servers on this computer that speak the OpenAI protocol. */
export const LOCAL_MODEL_SERVERS = [
  { label: "Ollama", base: "http://127.0.0.1:11434/v1" },
  { label: "LM Studio", base: "http://127.0.0.1:1234/v1" },
];
