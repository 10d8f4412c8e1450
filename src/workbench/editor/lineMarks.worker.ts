/*
 * Answers each request for line marks off the page's own thread.
 */
import { answerCalls } from "../../app/workerCalls.ts";
import { type LineMarksRequest, lineMarks } from "./lineMarks.ts";

answerCalls(async ({ baseline, text }: LineMarksRequest) => lineMarks(baseline, text));
