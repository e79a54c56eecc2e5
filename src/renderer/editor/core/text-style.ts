import { HighlightStyle, syntaxHighlighting } from '@codemirror/language';
import { tags } from '@lezer/highlight';
import { highlightTag } from './highlight-syntax.ts';

const { function: functionOf, definition } = tags;

/** Names what the text is; the stylesheet says how that looks. */
export const textStyle = syntaxHighlighting(
  HighlightStyle.define([
    { tag: tags.heading1, class: 'cvl-h1' },
    { tag: tags.heading2, class: 'cvl-h2' },
    { tag: tags.heading3, class: 'cvl-h3' },
    { tag: tags.heading4, class: 'cvl-h4' },
    { tag: tags.strong, class: 'cvl-strong' },
    { tag: tags.emphasis, class: 'cvl-emphasis' },
    { tag: tags.strikethrough, class: 'cvl-strikethrough' },
    { tag: highlightTag, class: 'cvl-highlight' },
    { tag: tags.monospace, class: 'cvl-monospace' },
    { tag: [tags.processingInstruction, tags.contentSeparator], class: 'cvl-syntax' },
    { tag: [tags.url, tags.link], class: 'cvl-address' },

    { tag: [tags.keyword, tags.modifier, tags.self], class: 'cvl-code-keyword' },
    { tag: [tags.string, tags.regexp, tags.character, tags.attributeValue], class: 'cvl-code-string' },
    { tag: [tags.number, tags.bool, tags.null, tags.atom], class: 'cvl-code-number' },
    { tag: tags.comment, class: 'cvl-code-comment' },
    { tag: [functionOf(tags.variableName), functionOf(tags.propertyName), tags.labelName], class: 'cvl-code-function' },
    { tag: [tags.typeName, tags.className, tags.namespace, tags.tagName], class: 'cvl-code-type' },
    { tag: tags.operator, class: 'cvl-code-operator' },
    { tag: [tags.propertyName, tags.attributeName, definition(tags.propertyName)], class: 'cvl-code-property' },
  ]),
);
