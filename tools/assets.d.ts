/** What the build turns imports with a query into. */
declare module '*?worker&url' {
  const url: string;
  export default url;
}
declare module '*?url' {
  const url: string;
  export default url;
}
/** A text of the guide, as markup. */
declare module '*.md' {
  const markup: string;
  export default markup;
}
declare module '*?raw' {
  const text: string;
  export default text;
}

/** Settings that the build puts into the page. */
interface ImportMeta {
  readonly env: {
    readonly ABOUT_EMAIL?: string;
    /** The app's own. */
    readonly ABOUT_VERSION?: string;
  };
}
