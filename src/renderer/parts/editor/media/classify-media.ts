const IMAGE = 'png|jpg|jpeg|gif|webp|svg|avif|bmp|ico';
const VIDEO = 'mp4|webm|ogv|mov|m4v';
const AUDIO = 'mp3|wav|ogg|m4a|flac|aac';

const withExtension = (extensions: string): RegExp => new RegExp(`\\.(?:${extensions})(?:[?#]|$)`, 'i');
const IMAGE_FILE = withExtension(IMAGE);
const VIDEO_FILE = withExtension(VIDEO);
const AUDIO_FILE = withExtension(AUDIO);
const MEDIA_FILE = new RegExp(`\\.(?:${IMAGE}|${VIDEO}|${AUDIO})$`, 'i');

/** The addresses that name a video of each service, and those of its player. The page's policy lets these players in. */
const PLAYERS = [
  {
    kind: 'youtube',
    video: /(?:^|[/.])(?:youtube\.com\/(?:watch\?(?:[^#\s]*&)?v=|(?:shorts|embed|v)\/)|youtu\.be\/)(?<id>[\w-]{6,})/i,
    player: 'https://www.youtube-nocookie.com/embed/',
  },
  { kind: 'vimeo', video: /(?:^|[/.])vimeo\.com\/(?:video\/)?(?<id>\d+)/i, player: 'https://player.vimeo.com/video/' },
  { kind: 'loom', video: /(?:^|[/.])loom\.com\/share\/(?<id>[a-z\d]+)/i, player: 'https://www.loom.com/embed/' },
] as const;

interface MediaAddress {
  readonly kind: 'video' | 'audio' | (typeof PLAYERS)[number]['kind'];
  readonly embedUrl: string;
  readonly originalUrl: string;
}

/** What plays an address; null when nothing does, as for pictures. */
export function classifyMediaUrl(address: string): MediaAddress | null {
  const originalUrl = address.trim();
  for (const { kind, video, player } of PLAYERS) {
    const id = video.exec(originalUrl)?.groups?.['id'];
    if (id) return { kind, embedUrl: player + id, originalUrl };
  }
  if (VIDEO_FILE.test(originalUrl)) return { kind: 'video', embedUrl: originalUrl, originalUrl };
  if (AUDIO_FILE.test(originalUrl)) return { kind: 'audio', embedUrl: originalUrl, originalUrl };
  return null;
}

export const hasImageExtension = (address: string): boolean => IMAGE_FILE.test(address);
export const isMediaFile = (name: string): boolean => MEDIA_FILE.test(name);

/** Whether an address says by itself where it leads, without the page that it stands on. */
export const isAbsolute = (address: string): boolean => /^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(address);
