/** The user's week, meetings with others, and links under which people book free time. */
export { CalendarWeek } from "./CalendarWeek.tsx";
