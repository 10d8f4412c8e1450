/** The end of an edge, of the same size at every width of the line. */
export const ArrowHead = ({ id, className }: { id: string; className?: string }) => (
  <marker
    id={id}
    className={className}
    viewBox="0 0 8 8"
    refX={7}
    refY={4}
    markerWidth={8}
    markerHeight={8}
    markerUnits="userSpaceOnUse"
    orient="auto"
  >
    <path d="M0 0L8 4L0 8z" />
  </marker>
);
