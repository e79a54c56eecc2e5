// Puts the present shared script into HTML artifacts: node tools/generate-artifact-script.ts <artifact.html>...
import { ARTIFACT_SCRIPT_BLOCK, ARTIFACT_SCRIPT_MARKER } from '@corvelane/protocol/util/artifact-script/block';
import { readFileSync, writeFileSync } from 'node:fs';

for (const file of process.argv.slice(2)) {
  const html = readFileSync(file, 'utf8');
  const marker = html.indexOf(ARTIFACT_SCRIPT_MARKER);
  // A missing marker gives -1, which indexOf treats as 0, so an unrelated closing tag may still be
  // found; hence both results are tested.
  const end = html.indexOf('</script>', marker);
  if (marker < 0 || end < 0) {
    console.error(
      `${file} carries no shared script. Put <script>${ARTIFACT_SCRIPT_MARKER} */</script> where it belongs.`,
    );
    // Setting the code instead of exiting lets the remaining files be processed.
    process.exitCode = 1;
    continue;
  }
  const start = html.lastIndexOf('<script', marker);
  // Both old tags are cut too, so the block must supply its own.
  writeFileSync(file, html.slice(0, start) + ARTIFACT_SCRIPT_BLOCK + html.slice(end + '</script>'.length));
}
