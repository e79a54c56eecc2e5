/** Shown by the tour; none of them is ever written. */
export const SAMPLE_FILES = [
  {
    name: 'Overview.md',
    icon: 'lucideFileText',
    kind: 'page',
    caption: 'Markdown pages with headings and links.',
  },
  {
    name: 'Roadmap.html',
    icon: 'lucideLayoutDashboard',
    kind: 'artifact',
    caption: 'An artifact. An agent built it from your pages, and it stays live as they change.',
  },
  {
    name: 'Whiteboard.excalidraw',
    icon: 'lucidePenTool',
    kind: 'canvas',
    caption: 'A canvas. Draw with the team on the same board.',
  },
  { name: 'Deck.pdf', icon: 'lucideFile', kind: 'pdf', caption: 'PDFs open in place.' },
  { name: 'Wordmark.png', icon: 'lucideImage', kind: 'image', caption: 'Images too.' },
  {
    name: 'Pricing.xlsx',
    icon: 'lucideTable',
    kind: 'spreadsheet',
    caption: 'Spreadsheets, documents and slides preview without leaving the app.',
  },
] as const;
export type SampleFile = (typeof SAMPLE_FILES)[number];
