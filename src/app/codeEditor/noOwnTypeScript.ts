/** Stands in the build for the code editor's own service for TypeScript. */
export {};
