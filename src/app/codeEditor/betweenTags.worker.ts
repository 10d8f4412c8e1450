/*
 * Lets isBetweenTags answer calls in a worker, off the page's thread.
 */
import { answerCalls } from "../workerCalls.ts";
import { isBetweenTags } from "./betweenTags.ts";

answerCalls(isBetweenTags);
