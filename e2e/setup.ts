// Before all tests, since those that run at once would build into the same folder.
export { buildGallery as setup } from './gallery-server.ts';
