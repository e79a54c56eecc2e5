// Runs in the plugin sandbox, with nothing but the language itself, `console`, `fetch` and `cvl`.

const FOLDER = 'Reading';
const LIST = 'Reading list.md';

/** Each command gets where it was called from, and what was typed after it. */
export const commands = {
  async 'look-up'(context, args) {
    const title = args?.text?.trim();
    if (!title) {
      await cvl.ui.toast('Type the name of a book after the command.', 'info');
      return null;
    }
    const catalogue = await cvl.settings.get('catalogue');
    const answer = await fetch(`${catalogue}/search.json?limit=1&q=${encodeURIComponent(title)}`);
    if (!answer.ok) throw new Error(`The catalogue answered with ${answer.status}.`);
    const [book] = (await answer.json()).docs;
    if (!book) {
      await cvl.ui.toast(`No book called “${title}” was found.`, 'info');
      return null;
    }
    const path = `${FOLDER}/${book.title.replaceAll(/[\\/:*?"<>|]/g, ' ')}.md`;
    const facts = [`author: ${JSON.stringify((book.author_name ?? ['unknown']).join(', '))}`];
    if (book.first_publish_year) facts.push(`year: ${book.first_publish_year}`);
    await cvl.workspace.create(path, `---\n${facts.join('\n')}\n---\n\n# ${book.title}\n`);
    // The plugin's own watch is not told of this page.
    await writeList();
    await cvl.ui.openPage(path);
    return path;
  },

  async 'open-list'() {
    await writeList();
    await cvl.ui.openPage(LIST);
  },

  async 'sum-up'({ currentPage }) {
    if (!currentPage) throw new Error('Open a page first.');
    const page = await cvl.workspace.open(currentPage);
    const { summary } = await cvl.ai.prompt({
      prompt: `Sum this page up in one sentence:\n\n${page.text()}`,
      schema: { type: 'object', properties: { summary: { type: 'string' } }, required: ['summary'] },
    });
    page.setText(`${page.text().trimEnd()}\n\n> ${summary}\n`);
    await page.save();
    await cvl.ui.toast('The summary is at the end of the page.', 'success');
    return summary;
  },
};

// Called by the views.

export async function shelf() {
  return { books: await books(), seen: (await cvl.storage.local.get())?.seen ?? 0 };
}

export async function markSeen(count) {
  await cvl.storage.local.set({ seen: count });
}

async function books() {
  const paths = await cvl.workspace.list(FOLDER);
  return paths.map((path) => ({ path, title: path.slice(FOLDER.length + 1, -'.md'.length) }));
}

async function writeList() {
  const all = await books();
  const list = await cvl.workspace.open(LIST).catch((error) => {
    if (error.code !== 'not-found') throw error;
    return null;
  });
  const text = `# Reading list\n\n${all.map(({ title }) => `- [[${title}]]\n`).join('')}`;
  if (!list) await cvl.workspace.create(LIST, text);
  else if (list.text() !== text) {
    list.setText(text);
    await list.save();
  }
  await cvl.ui.setStatus('count', `${all.length} to read`);
}

// Nothing can be awaited while the script is loaded, but what is started here goes on by itself.
void cvl.watch.register('reading', { pattern: FOLDER, events: ['create', 'delete'] }, writeList);
void cvl.settings.get('arrows').then((on) => cvl.editor.setContext('arrows', on));
