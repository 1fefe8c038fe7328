/** They show a text in another order than it has: "rm a" may run where "a rm" was read. */
const DIRECTION_SIGNS = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g;

/** For a command, path or address that somebody is asked to allow: "a‹U+202E›b" instead of letters in disguise. */
export const signsWrittenOut = (text: string): string =>
  text.replace(
    DIRECTION_SIGNS,
    sign => `‹U+${sign.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}›`,
  );
