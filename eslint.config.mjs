import vue from 'eslint-plugin-vue';
import prettier from 'eslint-config-prettier';
import tseslint from 'typescript-eslint';

// Which folder below src may import which. A folder's name says in which process its code runs.
const pages = ['Frontend', 'MonitorList', 'ReferenceGuide', 'Splashscreen/Page'];
const mainProcess = ['MainProcess', 'AutoUpdate', 'Session', 'Splashscreen', 'Broker', 'PushToCloud', 'PageServices'];

/** Refuses relative imports that lead into one of the named folders. */
const refuse = (folders, message) => ({ regex: `^(\\.\\./)+(${folders.join('|')})(/|$)`, message });
const noNode = { regex: '^node:', message: 'Pages and what they import run without Node.' };
const bare = {
    regex: '^(fs|path|os|net|dgram|child_process|crypto|http|https|tls|zlib|events|util|url)$',
    message: 'Write node: in front.',
};
const restrict = (files, patterns, ignores = []) => ({
    files: files.map(folder => `src/${folder}/**/*.{ts,vue}`),
    ignores: ['**/*.test.ts', ...ignores],
    rules: { 'no-restricted-imports': ['error', { patterns: [bare, ...patterns] }] },
});

export default tseslint.config(
    { ignores: ['dist/**', 'node_modules/**'] },
    ...tseslint.configs.recommended,
    ...vue.configs['flat/recommended'],
    {
        files: ['**/*.ts', '**/*.vue'],
        languageOptions: {
            parserOptions: { parser: tseslint.parser, project: './tsconfig.json', extraFileExtensions: ['.vue'] },
        },
        rules: {
            '@typescript-eslint/no-floating-promises': 'error',
            '@typescript-eslint/no-misused-promises': ['error', { checksVoidReturn: { arguments: false, attributes: false } }],
            '@typescript-eslint/no-unused-vars': [
                'error',
                { argsIgnorePattern: '^_', varsIgnorePattern: '^_', caughtErrors: 'none' },
            ],
            '@typescript-eslint/consistent-type-imports': 'error',
            'no-console': 'error',
            eqeqeq: ['error', 'always', { null: 'ignore' }],
            'vue/multi-word-component-names': 'off',
        },
    },
    { files: ['**/*.test.ts', 'test/**/*.ts', 'bench/**/*.ts'], rules: { 'no-console': 'off' } },
    restrict(['Enumerations'], [refuse(['.+'], 'The tables import nothing.'), noNode]),
    restrict(
        ['Common'],
        [
            refuse(['Platform', 'BACnetClient', ...pages, ...mainProcess], 'Common imports the tables alone.'),
            noNode,
            { regex: '(^|/)Host(/|$)', message: 'Only the host processes import Common/Host.' },
        ],
        ['src/Common/Host/**'],
    ),
    restrict(
        ['Common/Host'],
        [refuse(['Platform', 'BACnetClient', ...pages, ...mainProcess], 'Common imports the tables alone.')],
    ),
    restrict(
        ['Platform'],
        [refuse(['Common', 'BACnetClient', ...pages, ...mainProcess], 'The platform layers know nothing of the system.')],
    ),
    restrict(pages, [
        noNode,
        refuse(
            ['Platform', 'BACnetClient', 'Common/Host', ...mainProcess.filter(folder => folder !== 'PageServices')],
            'Pages reach the host through their bridge.',
        ),
        { regex: 'PageServices/(?!Contracts)', message: 'Pages import the contracts of PageServices alone.' },
    ]),
    restrict(
        mainProcess,
        [
            refuse(
                ['BACnetClient/(?!scheduling)', 'Frontend', 'MonitorList', 'ReferenceGuide'],
                'The processes meet through channels.',
            ),
        ],
        ['src/Splashscreen/Page/**'],
    ),
    restrict(
        ['BACnetClient'],
        [refuse([...pages, ...mainProcess], 'The processes meet through channels.')],
        ['src/BACnetClient/scheduling/**'],
    ),
    restrict(
        ['BACnetClient/scheduling'],
        [
            refuse(
                [...pages, ...mainProcess, 'Platform', 'networking', 'actions', 'encoding', 'config'],
                'The broker loads the queue type: it imports nothing of the client.',
            ),
        ],
    ),
    {
        files: pages.map(folder => `src/${folder}/**/*.{ts,vue}`),
        ignores: ['**/*.test.ts'],
        rules: { 'no-restricted-globals': ['error', 'process', 'Buffer', 'require', '__dirname', 'global'] },
    },
    prettier,
);
