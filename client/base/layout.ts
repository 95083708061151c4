/** The breakpoint between the wide and the narrow layout. */
export const EXT_FLOAT_MQ = '(max-width: 980px)';

export const isNarrow = () => matchMedia(EXT_FLOAT_MQ).matches;
