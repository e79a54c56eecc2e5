// Turns a page from the web into Markdown, in a thread of its own: a hostile page can take minutes, or all memory.
import { parentPort, workerData } from 'node:worker_threads';
import Turndown from 'turndown';

const service = new Turndown({ headingStyle: 'atx', codeBlockStyle: 'fenced' });
service.remove(['script', 'style', 'noscript', 'nav', 'footer', 'form']);
parentPort!.postMessage(service.turndown(workerData as string));
