/** Where the page changes from its wide to its narrow shape. */
export const EXT_FLOAT_MQ = '(max-width: 980px)';

export const isNarrow = () => matchMedia(EXT_FLOAT_MQ).matches;
