import { useState } from 'react';
import { GlobalSearchResults } from '@/components/search/global-search-results';
import { SearchBar } from '@/components/search/search-bar';
import { Screen } from '@/components/ui/screen';
import { goBack } from '@/navigation/go-back';

/** Searches contacts, groups and messages. Everything searched is on this device. */
export default function GlobalSearchScreen() {
  const [text, setText] = useState('');
  const keyword = text.trim();
  return (
    <Screen>
      <SearchBar value={text} onChangeText={setText} placeholder="搜索" onCancel={goBack} />
      {keyword ? <GlobalSearchResults kw={keyword} /> : null}
    </Screen>
  );
}
