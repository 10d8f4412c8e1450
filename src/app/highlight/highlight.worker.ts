/*
 * Runs highlightText in a worker, answering the calls that highlightCode.ts sends.
 */
import { answerCalls } from "../workerCalls.ts";
import { highlightText } from "./highlightText.ts";

answerCalls(highlightText);
