// Runs beside the page editor and must answer within the keystroke: nothing here can wait.

cvl.editor.onType(({ window, change }) => {
  const end = change.from + change.inserted.length;
  const typed = window.text.slice(end - 2, end);
  // The other half says so when it is switched off.
  if (typed !== '->' || cvl.editor.context('arrows') === false) return null;
  return { from: end - 2, to: end, insert: '→' };
});
