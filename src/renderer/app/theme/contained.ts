// What may come from strangers' themes, judged by what the browser makes of it.

const OWN = String.raw`(?:data:|cvl-asset://(?:theme|plugin)/)`;
/** Left to right, as the browser reads: comments, references that may be there, kinds of pictures, and other strings. */
const KNOWN = new RegExp(
  [
    String.raw`/\*[^]*?\*/`,
    String.raw`(?:url\(\s*)?(?:"${OWN}(?:[^"\\]|\\[^])*"|'${OWN}(?:[^'\\]|\\[^])*')`,
    String.raw`url\(\s*${OWN}[^\s"'()\\]*`,
    String.raw`type\(\s*(?:"[^"\\]*"|'[^'\\]*')`,
    String.raw`("(?:[^"\\]|\\[^])*"|'(?:[^'\\]|\\[^])*')`,
  ].join('|'),
  'gi',
);
/** Functions that load something, and escapes, which could hide one. */
const REACHES_OUT = /\\|(?:url|src|image)\(|image-set\([^;}]*(?:"|(?:var|attr|env|--[^\s();,]*)\()/i;

/** Whether a declared value loads nothing but its own data and the files of themes and plugins. */
export const staysInside = (value: string): boolean =>
  !REACHES_OUT.test(value.replace(KNOWN, (_, other: string | undefined) => (other === undefined ? ' ' : '"')));

/** Whether a theme's sheet keeps to what a theme may style, and loads nothing from elsewhere. */
export function isContained(css: string): boolean {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  const [scope, ...beside] = sheet.cssRules;
  return (
    css.startsWith('@scope') && // Before it could stand an import, which only this kind of sheet leaves out.
    scope instanceof CSSScopeRule &&
    beside.length === 0 &&
    scope.start === 'html' &&
    scope.end === '.cvl-secure-root' &&
    declaresOwn(scope)
  );
}

function declaresOwn(rule: CSSRule): boolean {
  const { style, cssRules } = rule as Partial<CSSStyleRule>;
  return staysInside(style?.cssText ?? (cssRules ? '' : rule.cssText)) && [...(cssRules ?? [])].every(declaresOwn);
}
