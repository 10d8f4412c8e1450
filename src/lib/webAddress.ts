/**
 * A web address in a text that programs or people have written: without the stop that ends a sentence, and with round
 * brackets only where they are closed again, as in the names of articles.
 */
export const WEB_ADDRESS = /https?:\/\/(?:[^\s"'<>`{}|\\^()]|\([^\s"'<>`{}|\\^()]*\))+(?<![[\].,;:!?])/i;
