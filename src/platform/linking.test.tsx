import { expect, test, vi } from 'vitest';
import { canOpenUrl, openUrl } from './linking.web';

test('opens web addresses on a page that knows nothing of this one, and refuses all others', async () => {
  const page = { opener: window };
  const open = vi.spyOn(window, 'open').mockReturnValue(page as unknown as Window);
  await openUrl('https://example.com/');
  expect(open).toHaveBeenCalledOnce();
  expect(page.opener).toBeNull();

  expect(await canOpenUrl('javascript:alert(1)')).toBe(false);
  await expect(openUrl('javascript:alert(1)')).rejects.toThrow();
  expect(open).toHaveBeenCalledOnce();
  open.mockReturnValue(null);
  await expect(openUrl('https://example.com/')).rejects.toThrow();
});
